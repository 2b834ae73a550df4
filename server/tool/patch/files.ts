// Computes what a patch changes in the files that it names.

import { Result } from "effect"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { asText, type FileChange, type Files, isText } from "#server/tool/file/change.ts"
import { changeText } from "#server/tool/file/line-endings.ts"
import { describeNewerText } from "#server/tool/file/newer-lines.ts"
import { assertKnown } from "#server/tool/file/replace-whole.ts"
import { newFile } from "#server/tool/file/text.ts"
import type { UnreadFiles } from "#server/tool/file/transaction.ts"
import { type AdditionPlace, deriveNewContentsFromChunks } from "#server/tool/patch/apply.ts"
import type { PatchHunk } from "#server/tool/patch/parser.ts"

export const pathsOf = (hunk: PatchHunk) =>
  hunk.type === "update" && hunk.move_path !== undefined ? [hunk.path, hunk.move_path] : [hunk.path]

/** Renames the files in a hunk. */
export function withPaths(hunk: PatchHunk, rename: (path: string) => string): PatchHunk {
  const path = rename(hunk.path)
  return hunk.type === "update" && hunk.move_path !== undefined
    ? { ...hunk, path, move_path: rename(hunk.move_path) }
    : { ...hunk, path }
}

/** All paths are absolute. Each hunk sees the result of those before it. */
export const applyHunks = (
  found: Files,
  { changed, unread }: { readonly changed: ReadonlySet<string>; readonly unread: UnreadFiles },
  paths: readonly string[],
  hunks: readonly PatchHunk[],
  additions?: AdditionPlace
) =>
  Result.gen(function* () {
    const files = new Map(found)
    const origins = new Map<string, string>()
    for (const hunk of hunks) {
      const { path } = hunk
      const file = files.get(path)
      if (hunk.type === "add") {
        if (file !== undefined)
          return yield* fail("exists", `Cannot add ${path}: the file exists already. Update it instead.`)
        const originalFile = found.get(path)
        // Deleting a file and adding it again is how a patch rewrites it.
        if (originalFile !== undefined && ![...origins.values()].includes(path))
          yield* assertKnown(path, changed, unread)
        files.set(path, { text: hunk.contents, format: isText(originalFile) ? originalFile.format : newFile })
        continue
      }
      if (file === undefined) return yield* fail("notFound", `Cannot ${hunk.type} ${path}: there is no such file.`)
      if (hunk.type === "delete") {
        if (changed.has(path)) yield* assertKnown(path, changed, unread)
        files.delete(path)
        origins.delete(path)
        continue
      }
      const updated =
        hunk.chunks.length === 0
          ? { ...file }
          : yield* changeText(yield* asText(file), (text) =>
              deriveNewContentsFromChunks(path, hunk.chunks, text, additions).pipe(
                Result.mapError(
                  ({ reason, message }) =>
                    new ToolCallError({ reason, message: message + describeNewerText(path, changed) })
                )
              )
            )
      const target = hunk.move_path ?? path
      if (target !== path) {
        if (files.has(target))
          return yield* fail("exists", `Cannot move ${path} to ${target}: that file exists already.`)
        files.delete(path)
        origins.set(target, origins.get(path) ?? path)
        origins.delete(path)
      }
      files.set(target, updated)
    }
    return paths.flatMap((path) => toChange(found, files, origins, path))
  })

const fail = (reason: ToolFailureReason, message: string) => Result.fail(new ToolCallError({ reason, message }))

function toChange(
  found: Files,
  files: Files,
  origins: ReadonlyMap<string, string>,
  path: string
): readonly FileChange[] {
  const movedFrom = origins.get(path)
  const before = found.get(movedFrom ?? path)
  const after = files.get(path)
  const isMovedAway = [...origins.values()].includes(path)
  if (before === after || (after === undefined && isMovedAway)) return []
  // A file that was deleted and replaced by a moved one is listed as deleted too.
  const overwrittenFile = movedFrom === undefined || isMovedAway ? undefined : found.get(path)
  return [
    ...(overwrittenFile === undefined ? [] : [{ path, before: overwrittenFile }]),
    {
      path,
      ...(movedFrom !== undefined && { movedFrom }),
      ...(before !== undefined && { before }),
      ...(after !== undefined && { after })
    }
  ]
}
