import { resolve } from "node:path"
import { Effect, Result, Schema } from "effect"
import { currentInstance, type Instance } from "#server/runtime/instance/instance.ts"
import { define } from "#server/tool/define.ts"
import { projectPath } from "#server/tool/external-directory.ts"
import { asText, diffOf, type FileChange, type Files, isText } from "#server/tool/file/change.ts"
import { changeText } from "#server/tool/file/line-ends.ts"
import { FileMutation } from "#server/tool/file/mutation.ts"
import { refuseHidden } from "#server/tool/file/rules.ts"
import { newFile } from "#server/tool/file/text.ts"
import { deriveNewContentsFromChunks } from "#server/tool/patch/apply.ts"
import { parsePatch, PatchError, type PatchHunk } from "#server/tool/patch/parser.ts"
import { type ToolContext } from "#server/tool/tool.ts"

const description = `Adds, changes, moves and deletes files. Either the whole patch is applied or nothing of it.

A patch looks like this:

*** Begin Patch
*** Add File: notes/new.md
+Every line of a new file begins with a plus sign.
*** Update File: paper.md
*** Move to: papers/paper.md
@@ ## Methods
 Three lines that stay, before the change and after it, begin with a blank.
-A line to remove.
+The line that takes its place.
*** Delete File: notes/old.md
*** End Patch

- Paths are absolute or relative to the project folder. "*** Move to:" is optional.
- An update has one or more chunks in the order of the file, each begun by "@@". The text after "@@" is optional: it is a whole line of the file that stands before the chunk, such as a heading, and is needed when the same lines occur more than once.
- A chunk that only adds lines puts them at the end of the file. To add lines elsewhere, include a line that stays.
- "*** End of File" after a chunk means that its lines are the last of the file.`

const parameters = Schema.Struct({
  patchText: Schema.String.annotate({ description: "The whole patch, from *** Begin Patch to *** End Patch" })
})

export const ApplyPatchTool = define(
  "apply_patch",
  Effect.gen(function* () {
    const files = yield* FileMutation
    return {
      description,
      parameters,
      execute: Effect.fnUntraced(function* ({ patchText }: typeof parameters.Type, context: ToolContext) {
        const instance = yield* currentInstance
        const patch = yield* Effect.fromResult(parsePatch(patchText))
        const hunks = patch.hunks.map((hunk) => absolute(instance, hunk))
        if (hunks.length === 0) return yield* new PatchError({ message: "The patch names no file to change." })
        for (const { type, path } of hunks) if (type === "update") yield* refuseHidden(context, path)
        const paths = [...new Set(hunks.flatMap(pathsOf))]
        const { changes, diagnostics, errors } = yield* files.change(context, paths, (found) =>
          applyHunks(found, paths, hunks)
        )
        const entries = changes.map((change) => toEntry(instance, change))
        return {
          title: entries.length === 1 ? entries[0]!.relativePath : `${entries.length} files`,
          output: `Patch applied successfully.\n${entries.map(summary).join("\n")}${skippedNote(patch.skipped)}${errors}`,
          metadata: { files: entries, diagnostics }
        }
      })
    }
  })
)

const absolute = ({ directory }: Instance, hunk: PatchHunk): PatchHunk => {
  const path = resolve(directory, hunk.path)
  return hunk.type === "update" && hunk.move_path !== undefined
    ? { ...hunk, path, move_path: resolve(directory, hunk.move_path) }
    : { ...hunk, path }
}

const pathsOf = (hunk: PatchHunk) =>
  hunk.type === "update" && hunk.move_path !== undefined ? [hunk.path, hunk.move_path] : [hunk.path]

/** What the patch does to the files as a whole; each hunk sees what those before it have done. */
const applyHunks = (found: Files, paths: ReadonlyArray<string>, hunks: ReadonlyArray<PatchHunk>) =>
  Result.gen(function* () {
    const files = new Map(found)
    const origins = new Map<string, string>()
    for (const hunk of hunks) {
      const { path } = hunk
      const file = files.get(path)
      if (hunk.type === "add") {
        if (file !== undefined) return yield* fail(`Cannot add ${path}: the file exists already. Update it instead.`)
        const former = found.get(path)
        files.set(path, { text: hunk.contents, format: isText(former) ? former.format : newFile })
        continue
      }
      if (file === undefined) return yield* fail(`Cannot ${hunk.type} ${path}: there is no such file.`)
      if (hunk.type === "delete") {
        files.delete(path)
        origins.delete(path)
        continue
      }
      const changed =
        hunk.chunks.length === 0
          ? { ...file }
          : yield* changeText(yield* asText(file), (text) => deriveNewContentsFromChunks(path, hunk.chunks, text))
      const target = hunk.move_path ?? path
      if (target !== path) {
        if (files.has(target)) return yield* fail(`Cannot move ${path} to ${target}: that file exists already.`)
        files.delete(path)
        origins.set(target, origins.get(path) ?? path)
        origins.delete(path)
      }
      files.set(target, changed)
    }
    return paths.flatMap((path) => toChange(found, files, origins, path))
  })

const fail = (message: string) => Result.fail(new PatchError({ message }))

const toChange = (
  found: Files,
  files: Files,
  origins: ReadonlyMap<string, string>,
  path: string
): ReadonlyArray<FileChange> => {
  const movedFrom = origins.get(path)
  const before = found.get(movedFrom ?? path)
  const after = files.get(path)
  const isMovedAway = [...origins.values()].includes(path)
  if (before === after || (after === undefined && isMovedAway)) return []
  // A file that was deleted to make room for another is shown as deleted.
  const buried = movedFrom === undefined || isMovedAway ? undefined : found.get(path)
  return [
    ...(buried === undefined ? [] : [{ path, before: buried }]),
    {
      path,
      ...(movedFrom !== undefined && { movedFrom }),
      ...(before !== undefined && { before }),
      ...(after !== undefined && { after })
    }
  ]
}

const toEntry = (instance: Instance, change: FileChange) => {
  const { path, movedFrom } = change
  const filePath = movedFrom ?? path
  const { file: _, ...diff } = diffOf(change)
  return {
    filePath,
    relativePath: projectPath(instance, filePath),
    type: typeOf(change),
    ...(movedFrom !== undefined && { movePath: path }),
    ...diff
  }
}

const typeOf = ({ movedFrom, before, after }: FileChange) => {
  if (movedFrom !== undefined) return "move"
  if (before === undefined) return "add"
  return after === undefined ? "delete" : "update"
}

const summary = ({ type, relativePath, movePath }: ReturnType<typeof toEntry>) =>
  `${type} ${relativePath}${movePath === undefined ? "" : ` to ${movePath}`}`

/** A line that only lacks its mark would else be missing from the file without anybody knowing. */
const skippedNote = (lines: ReadonlyArray<string>) =>
  lines.length === 0 ? "" : `\n\nThese lines of the patch fit nowhere and were skipped:\n${lines.join("\n")}`
