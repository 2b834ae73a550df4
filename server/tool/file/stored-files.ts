// Reads and writes several files at once, for a change of all of them or none.

import { Effect } from "effect"
import type { Edit } from "#server/project/snapshot/revert/known-edits.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { type FileChange, type FileContent, isText } from "#server/tool/file/change.ts"
import { decode, encode } from "#server/tool/file/text.ts"

interface StoredFile {
  readonly bytes: Uint8Array
  readonly mode: number | undefined
}
export type StoredFiles = ReadonlyMap<string, StoredFile>

export const readFiles = Effect.fnUntraced(function* (paths: readonly string[]) {
  const files = new Map<string, StoredFile>()
  for (const path of paths) {
    const file = yield* readStored(path)
    if (file !== undefined) files.set(path, file)
  }
  return files
})

const readStored = Effect.fnUntraced(
  function* (path: string) {
    const fs = yield* FSUtil
    const { type, mode } = yield* fs.stat(path)
    if (type !== "File")
      return yield* new ToolCallError({ reason: "notFound", message: `${path} is a folder or a device, not a file.` })
    return { bytes: yield* fs.readFile(path), mode: mode & 0o777 }
  },
  Effect.catchReason("PlatformError", "NotFound", () => Effect.undefined)
)

export const decodeFiles = Effect.fnUntraced(function* (stored: StoredFiles) {
  const files = new Map<string, FileContent>()
  for (const [path, { bytes }] of stored) {
    files.set(
      path,
      yield* decode(bytes).pipe(
        withPathInError(path),
        Effect.catch((error) => Effect.succeed({ bytes, error }))
      )
    )
  }
  return files
})

/** Adds the path to the message, because a patch may change several files. */
const withPathInError = (path: string) =>
  Effect.mapError(({ reason, message }: ToolCallError) => new ToolCallError({ reason, message: `${path}: ${message}` }))

export const sameBytes = (one: Uint8Array | undefined, other: Uint8Array | undefined) =>
  one === undefined || other === undefined ? one === other : Buffer.compare(one, other) === 0

/**
 * Writes all files or none. Returns undefined, or the path of a file that another program has changed since it was read.
 */
export const writeFiles = Effect.fnUntraced(function* (
  changes: readonly FileChange[],
  stored: StoredFiles,
  onChanged: (path: string, edit: Edit) => void
) {
  const newFiles = new Map<string, StoredFile | undefined>()
  for (const { path, movedFrom, after } of changes) {
    if (after === undefined) continue
    const mode = movedFrom === undefined ? undefined : stored.get(movedFrom)?.mode
    newFiles.set(path, { bytes: yield* bytesOf(after).pipe(withPathInError(path)), mode })
  }
  for (const { path, movedFrom = path } of changes) if (!newFiles.has(movedFrom)) newFiles.set(movedFrom, undefined)

  const writtenPaths: string[] = []
  const restore = Effect.suspend(() =>
    Effect.forEach(writtenPaths, (path) => restoreFile(path, newFiles.get(path), stored.get(path)), { discard: true })
  )
  for (const [path, file] of newFiles) {
    if (!(yield* Effect.tapError(replaceFile(path, stored.get(path), file), () => restore))) {
      yield* restore
      return path
    }
    writtenPaths.unshift(path)
  }
  for (const [path, file] of newFiles) onChanged(path, { before: stored.get(path)?.bytes, after: file?.bytes })
  return undefined
}, Effect.uninterruptible)

export const bytesOf = (file: FileContent) =>
  isText(file) ? encode(file.text, file.format) : Effect.succeed(file.bytes)

/** Returns false if the file no longer is as it was read. */
const replaceFile = (path: string, old: StoredFile | undefined, next: StoredFile | undefined) =>
  FSUtil.use((fs) =>
    fs.replaceUnchanged(path, { expected: old?.bytes ?? "no file", next: next?.bytes, mode: next?.mode })
  )

const restoreFile = (path: string, written: StoredFile | undefined, old: StoredFile | undefined) =>
  Effect.matchEffect(replaceFile(path, written, old), {
    onFailure: ({ message }) => Effect.logError("could not undo a change to a file", { path, error: message }),
    onSuccess: (isDone) =>
      isDone ? Effect.void : Effect.logWarning("another program has changed a file that was to be restored", { path })
  })
