// Saves the long output of tools in files, and deletes them after a week. Limits their size, because conversations need
// space on the same disk.

import { appendFile, mkdir, rm, statfs } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { Clock, Effect, Layer, Schedule } from "effect"
import { generateID, prefixes } from "#common/identifier.ts"
import { hashFileOf } from "#server/project/document/stored-text.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const maxSavedBytes = 64 * 1024 * 1024

export interface SavedOutput {
  readonly path: string
  /** Drops text beyond the size limit. If writing fails, removes the file and dies with the reason. */
  readonly append: (text: string) => Effect.Effect<void>
  /** False if text was dropped. */
  readonly isWhole: () => boolean
  /** Tells the model where the output is and whether it is complete. */
  readonly notice: () => string
}

/** The agent may read these files without asking, although they are outside the project. */
export const isSavedOutput = (path: string) =>
  dirname(path) === Path.toolOutput && basename(path).startsWith(`${prefixes.tool}_`)

export const saveOutput = Effect.fnUntraced(function* (start: string, maxBytes = maxSavedBytes) {
  const path = join(Path.toolOutput, generateID("tool"))
  const removeOnFailure = <A>(step: () => Promise<A>) =>
    Effect.promise(() =>
      step().catch(async (cause: unknown) => {
        // Frees the disk space that is needed to store the result of the call.
        await rm(path, { force: true }).catch(() => {})
        const reason = diskFullMessage(Object.assign(cause as Error, { path })) ?? errorMessage(cause)
        throw new Error(`The output could not be saved. ${reason}`)
      })
    )

  const disk = yield* removeOnFailure(() =>
    mkdir(Path.toolOutput, { recursive: true }).then(() => statfs(Path.toolOutput))
  )
  // Some network drives report a size of 0.
  const maxSize = disk.blocks === 0 ? maxBytes : Math.min(maxBytes, Math.floor((disk.bavail * disk.bsize) / 2))
  let size = 0

  const append = (text: string) =>
    removeOnFailure(async () => {
      const bytes = Buffer.from(text)
      const fitting = bytes.subarray(0, Math.max(maxSize - size, 0))
      size += bytes.length
      if (fitting.length > 0 || size === bytes.length) await appendFile(path, fitting, { mode: 0o600 })
      if (size > maxSize && maxSize < maxBytes) throw Object.assign(new Error("no room"), { code: "ENOSPC" })
    })
  const isWhole = () => size <= maxSize
  const notice = () =>
    isWhole() ? `Full output saved to: ${path}` : `Only the first ${maxSize} of ${size} bytes were saved to: ${path}`

  yield* append(start)
  return { path, append, isWhole, notice } satisfies SavedOutput as SavedOutput
})

const retentionMs = 7 * 24 * 60 * 60 * 1000

/** Files that can't be deleted now are retried the next time. */
const removeOldOutputs = Effect.gen(function* () {
  const fs = yield* FSUtil
  const entries = yield* Effect.orElseSucceed(fs.readDirectoryEntries(Path.toolOutput), () => [])
  const now = yield* Clock.currentTimeMillis
  const removeIfOld = Effect.fnUntraced(function* (path: string) {
    const { modifiedMs } = yield* fs.stat(path)
    if (modifiedMs >= now - retentionMs) return
    yield* fs.remove(path)
    yield* fs.remove(hashFileOf(path))
  })
  for (const { name } of entries.filter((entry) => entry.name.startsWith(`${prefixes.tool}_`))) {
    yield* Effect.ignore(removeIfOld(join(Path.toolOutput, name)))
  }
}).pipe(Effect.withSpan("ToolOutput.cleanup"))

/** Deletes saved outputs that are older than a week, once an hour. */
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
