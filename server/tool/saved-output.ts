// The file that holds a tool's long output. It must never take the room that conversations need on the same disk.

import { appendFile, mkdir, rm, statfs } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { Effect } from "effect"
import { generateID, prefixes } from "#common/identifier.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"
import { Path } from "#server/runtime/global.ts"

const maxSavedBytes = 64 * 1024 * 1024

export interface SavedOutput {
  readonly path: string
  /** What goes beyond the bound is dropped. When the file can't be written, it is removed, and that is a defect. */
  readonly append: (text: string) => Effect.Effect<void>
  /** False when some of it was dropped. */
  readonly isWhole: () => boolean
  /** Tells the model where the output is, and if that is not all of it. */
  readonly notice: () => string
}

/** The agent may read these, though they lie outside of its project. */
export const isSavedOutput = (path: string) =>
  dirname(path) === Path.toolOutput && basename(path).startsWith(`${prefixes.tool}_`)

export const saveOutput = Effect.fnUntraced(function* (start: string, maxBytes = maxSavedBytes) {
  const path = join(Path.toolOutput, generateID("tool"))
  const orRemoved = <A>(step: () => Promise<A>) =>
    Effect.promise(() =>
      step().catch(async (cause: unknown) => {
        // That makes room to store the call's end.
        await rm(path, { force: true }).catch(() => {})
        const reason = diskFullMessage(Object.assign(cause as Error, { path })) ?? errorMessage(cause)
        throw new Error(`The output could not be saved. ${reason}`)
      })
    )

  const disk = yield* orRemoved(() => mkdir(Path.toolOutput, { recursive: true }).then(() => statfs(Path.toolOutput)))
  // Some network drives don't tell their size.
  const room = disk.blocks === 0 ? maxBytes : Math.min(maxBytes, Math.floor((disk.bavail * disk.bsize) / 2))
  let size = 0

  const append = (text: string) =>
    orRemoved(async () => {
      const bytes = Buffer.from(text)
      const fitting = bytes.subarray(0, Math.max(room - size, 0))
      size += bytes.length
      if (fitting.length > 0 || size === bytes.length) await appendFile(path, fitting, { mode: 0o600 })
      if (size > room && room < maxBytes) throw Object.assign(new Error("no room"), { code: "ENOSPC" })
    })
  const isWhole = () => size <= room
  const notice = () =>
    isWhole() ? `Full output saved to: ${path}` : `Only the first ${room} of ${size} bytes were saved to: ${path}`

  yield* append(start)
  return { path, append, isWhole, notice } satisfies SavedOutput as SavedOutput
})
