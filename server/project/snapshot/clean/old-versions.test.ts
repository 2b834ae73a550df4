import { existsSync, readdirSync, rmSync, utimesSync } from "node:fs"
import { dirname, join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { vi } from "vitest"
import { deleteOldVersions } from "#server/project/snapshot/clean/old-versions.ts"
import { makeVersionKeeper } from "#server/project/snapshot/revert/keep-version.ts"
import { Path } from "#server/runtime/global.ts"

const dayMs = 24 * 60 * 60 * 1000

it.live("keeps what reverts have moved out of projects for 30 days, and what the user has saved there since", () =>
  Effect.gen(function* () {
    const start = Date.now()
    /** Cleans as the server does each hour, at a time that the clock shows. */
    const cleanAt = (days: number) => {
      vi.useFakeTimers({ toFake: ["Date"], now: start + days * dayMs })
      return Effect.ensuring(deleteOldVersions, Effect.sync(vi.useRealTimers))
    }
    const cleanDaily = (from: number, to: number) =>
      Effect.forEach(
        Array.from({ length: to - from }, (_, index) => from + index),
        cleanAt,
        { discard: true }
      )
    rmSync(Path.undone, { recursive: true, force: true })
    const keeper = makeVersionKeeper("/论文")
    for (const name of ["章.tex", "笔记.md"])
      yield* Effect.promise(async () => (await keeper.write(Buffer.from("1"), `/论文/${name}`, "anybody"))())
    const files = readdirSync(Path.undone, { recursive: true, encoding: "utf8" }).filter((name) => /\.\w+$/.test(name))
    const [chapter, notes] = files.sort().map((name) => join(Path.undone, name))
    assert.isDefined(notes)

    yield* cleanDaily(0, 10)
    // The clock is wrong for some hours.
    for (const days of [400, 400.04, 400.08]) yield* cleanAt(days)
    yield* cleanDaily(10, 30)
    assert.isTrue(existsSync(chapter!))
    utimesSync(notes, new Date(), new Date(start + 30 * dayMs))
    yield* cleanDaily(30, 40)
    for (const days of [400, 400.04]) yield* cleanAt(days)
    yield* cleanDaily(40, 55)
    assert.deepStrictEqual([existsSync(chapter!), existsSync(notes)], [false, true])
    yield* cleanDaily(55, 70)
    assert.isFalse(existsSync(dirname(notes)))
  }).pipe(Effect.ensuring(Effect.sync(() => rmSync(join(Path.data, "undone-checks.json"), { force: true }))))
)
