import { truncateSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Option } from "effect"
import { findEndlessFile } from "#server/project/endless-file.ts"
import { folderWith } from "#test/tool.ts"

it.live("adds up the lists of patterns in folders that it searches at once", () =>
  Effect.gen(function* () {
    const lists = ["引言/.gitignore", "方法/.gitignore", "结果/.gitignore"]
    const folder = folderWith(Object.fromEntries(lists.map((name) => [name, ""])))
    for (const name of lists) truncateSync(join(folder, name), 12 * 1024 ** 2)
    const found = yield* Effect.timeoutOption(findEndlessFile(folder, 0), "5 seconds")
    assert.include(
      lists.map((name) => join(folder, name)),
      Option.getOrUndefined(found)
    )
  })
)
