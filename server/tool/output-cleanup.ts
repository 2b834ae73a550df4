// Removes the saved outputs that nobody will read any more.

import { join } from "node:path"
import { Clock, Effect, Layer, Schedule } from "effect"
import { prefixes } from "#common/identifier.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const retentionMs = 7 * 24 * 60 * 60 * 1000

/** What can't be looked at or removed now is left for the next time. */
const removeOldOutputs = Effect.gen(function* () {
  const fs = yield* FSUtil
  const entries = yield* Effect.orElseSucceed(fs.readDirectoryEntries(Path.toolOutput), () => [])
  const now = yield* Clock.currentTimeMillis
  const removeIfOld = Effect.fnUntraced(function* (path: string) {
    const { modifiedMs } = yield* fs.stat(path)
    if (modifiedMs < now - retentionMs) yield* fs.remove(path)
  })
  for (const { name } of entries.filter((entry) => entry.name.startsWith(`${prefixes.tool}_`))) {
    yield* Effect.ignore(removeIfOld(join(Path.toolOutput, name)))
  }
}).pipe(Effect.withSpan("ToolOutput.cleanup"))

/** Once an hour, for as long as the application lives. */
export const outputCleanup = LayerNode.makeGlobalNode({
  name: "tool-output-cleanup",
  layer: Layer.effectDiscard(
    removeOldOutputs.pipe(
      Effect.catchCause((cause) => Effect.logError("cleanup of tool outputs failed", cause)),
      Effect.repeat(Schedule.spaced("1 hour")),
      Effect.delay("1 minute"),
      Effect.forkScoped
    )
  ),
  dependencies: [FSUtil.node]
})
