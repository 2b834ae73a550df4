import { execSync } from "node:child_process"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Layer } from "effect"
import { vi } from "vitest"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { Storage } from "#server/runtime/storage/storage.ts"
import { folderWith } from "#test/tool.ts"

const inFolder = (data: string) =>
  Effect.provide(Layer.provide(Storage.layerAt(data), [AppProcess.layer, FSUtil.layer]))

it.live("applies concurrent changes, lists keys by prefix and refuses keys outside the store", () =>
  Effect.gen(function* () {
    const storage = yield* Storage
    yield* storage.write(["session", "论文", "b", "c"], { count: 0 })
    yield* storage.write(["session", "论文", "a"], { count: 0 })
    const add = storage.update<{ count: number }>(["session", "论文", "a"], (document) => document.count++)
    yield* Effect.all(Array(20).fill(add) as (typeof add)[], { concurrency: "unbounded" })
    assert.deepStrictEqual(yield* storage.read(["session", "论文", "a"]), { count: 20 })
    const keys = yield* storage.list(["session", "论文"])
    assert.deepStrictEqual(
      keys.map((key) => key.join("/")),
      ["session/论文/a", "session/论文/b/c"]
    )

    yield* storage.remove(["session", "论文", "a"])
    assert.strictEqual((yield* Effect.flip(add))._tag, "NotFoundError")
    for (const key of [[], ["..", "x"], ["a/b"], ["a\\b"], ["", "x"]]) {
      assert.isTrue(Exit.hasDies(yield* Effect.exit(storage.write(key, 1))), key.join())
    }
  }).pipe(inFolder(folderWith()))
)

it.live("migrates documents of the oldest layout", () => {
  const root = folderWith()
  const commit = "git init -q && git -c user.name=a -c user.email=a@b commit -qm a --allow-empty && git rev-parse HEAD"
  const id = execSync(commit, { cwd: root, encoding: "utf8" }).trim()
  const diffs = [
    { file: "甲", additions: 3, deletions: 1 },
    { file: "乙", additions: 2, deletions: 0 }
  ]
  const old = "project/paper/storage/session"
  const data = folderWith({
    [`${old}/info/s.json`]: JSON.stringify({ id: "s", projectID: id, title: "苍鹭", summary: { diffs } }),
    [`${old}/message/s/m.json`]: JSON.stringify({ id: "m", path: { root } }),
    [`${old}/part/s/m/p.json`]: JSON.stringify({ text: "你好" })
  })
  const session = Storage.use(({ read }) => read(["session", id, "s"]))
  return Effect.gen(function* () {
    // Without git, the migration waits for the next start.
    const platform = vi.spyOn(process, "platform", "get").mockReturnValue("darwin")
    yield* Effect.flip(session).pipe(inFolder(data))
    platform.mockRestore()

    const { read } = yield* Storage
    assert.deepInclude(yield* read(["session", id, "s"]), { title: "苍鹭", summary: { additions: 5, deletions: 1 } })
    assert.deepStrictEqual(yield* read(["session_diff", "s"]), diffs)
    assert.deepStrictEqual(yield* read(["part", "m", "p"]), { text: "你好" })
    assert.strictEqual(readFileSync(join(data, "storage/migration"), "utf8"), "2")
  }).pipe(inFolder(data))
})
