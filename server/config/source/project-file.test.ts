/*
 * Guards the time that `fileForUpdates` takes to reject a large "config.json" of another program,
 * and checks that it then chooses "kestrune.json".
 */
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { fileForUpdates } from "#server/config/source/project-file.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { folderWith } from "#test/tool.ts"

it.live("recognises quickly that a large file of another program is no configuration", () =>
  Effect.gen(function* () {
    // Each empty string takes about three bytes, so the file has some 1.02 million. That is just
    // below `maxBytes`, so it is really parsed.
    const data = JSON.stringify({ words: Array.from({ length: 340_000 }, () => "") })
    const directory = folderWith({ "config.json": data })
    const times: number[] = []
    for (const _ of "123") {
      const start = process.cpuUsage()
      assert.strictEqual(yield* fileForUpdates(directory), join(directory, "kestrune.json"))
      times.push(process.cpuUsage(start).user / 1000)
    }
    // The fastest of three runs counts, in milliseconds of processor time, so a single slow run
    // doesn't matter.
    assert.isBelow(Math.min(...times), 150)
  }).pipe(Effect.provide(LayerNode.compile(FSUtil.node)))
)
