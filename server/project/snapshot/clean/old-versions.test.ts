import { existsSync, mkdirSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { deleteOldVersions } from "#server/project/snapshot/clean/old-versions.ts"
import { Path } from "#server/runtime/global.ts"

it.effect("what reverts have moved out of projects is kept for 30 days", () =>
  Effect.gen(function* () {
    const folders = [0, 30, 40].map((days) => {
      const date = new Date(Date.now() - days * 24 * 60 * 60 * 1000).toLocaleDateString("sv")
      return join(Path.data, "undone", date)
    })
    for (const folder of folders) mkdirSync(join(folder, "论文"), { recursive: true })
    yield* deleteOldVersions
    assert.deepStrictEqual(folders.map(existsSync), [true, true, false])
  })
)
