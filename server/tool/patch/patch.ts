import { Effect, Schema } from "effect"
import { KnownFiles } from "#server/history/known-files.ts"
import { currentInstance, type Instance } from "#server/runtime/instance/instance.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { define } from "#server/tool/define.ts"
import { findPath, projectPath } from "#server/tool/external-directory.ts"
import { diffOf, type FileChange } from "#server/tool/file/change.ts"
import { FileMutation } from "#server/tool/file/mutation.ts"
import { describeNewerLines } from "#server/tool/file/newer-lines.ts"
import { askToSearch, refuseHidden } from "#server/tool/file/rules.ts"
import { applyHunks, pathsOf, withPaths } from "#server/tool/patch/files.ts"
import { parsePatch } from "#server/tool/patch/parser.ts"
import type { ToolContext } from "#server/tool/tool.ts"

export const description = `Adds, changes, moves and deletes files. Either the whole patch is applied or nothing of it.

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

export const parameters = Schema.Struct({
  patchText: Schema.String.annotate({ description: "The whole patch, from *** Begin Patch to *** End Patch" })
})

export const ApplyPatchTool = define(
  "apply_patch",
  Effect.gen(function* () {
    const files = yield* FileMutation
    const knownFiles = yield* KnownFiles
    return {
      description,
      parameters,
      announcesChanges: true,
      execute: Effect.fnUntraced(function* ({ patchText }: typeof parameters.Type, context: ToolContext) {
        const instance = yield* currentInstance
        const patch = yield* Effect.fromResult(parsePatch(patchText))
        const places = new Map<string, string>()
        for (const path of patch.hunks.flatMap(pathsOf)) places.set(path, yield* findPath(instance.directory, path))
        const hunks = patch.hunks.map((hunk) => withPaths(hunk, (path) => places.get(path) ?? path))
        if (hunks.length === 0)
          return yield* new ToolCallError({ reason: "invalid", message: "The patch names no file to change." })
        for (const { type, path } of hunks) if (type === "update") yield* refuseHidden(context, path)
        // Before a file moves, the user is asked in any case.
        const updated = hunks.filter((hunk) => hunk.type === "update" && hunk.move_path === undefined)
        for (const { path } of updated) yield* askToSearch(context, path, knownFiles)
        const paths = [...new Set(hunks.flatMap(pathsOf))]
        const { changes, diagnostics, errors } = yield* files.change(context, paths, (found, changed, unread) =>
          applyHunks(found, { changed, unread }, paths, hunks)
        )
        const entries = changes.map((change) => toEntry(instance, change))
        return {
          title: entries.length === 1 ? entries[0]!.relativePath : `${entries.length} files`,
          output: `Patch applied successfully.\n${entries.map(summary).join("\n")}${skippedNote(patch.skipped)}${describeNewerLines(changes)}${errors}`,
          metadata: { files: entries, diagnostics }
        }
      })
    }
  })
)

function toEntry(instance: Instance, change: FileChange) {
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

function typeOf({ movedFrom, before, after }: FileChange) {
  if (movedFrom !== undefined) return "move"
  if (before === undefined) return "add"
  return after === undefined ? "delete" : "update"
}

const summary = ({ type, relativePath, movePath }: ReturnType<typeof toEntry>) =>
  `${type} ${relativePath}${movePath === undefined ? "" : ` to ${movePath}`}`

/** Lists the skipped lines for the model. They may be changes that only lack their "+" or "-". */
const skippedNote = (lines: readonly string[]) =>
  lines.length === 0 ? "" : `\n\nThese lines of the patch fit nowhere and were skipped:\n${lines.join("\n")}`
