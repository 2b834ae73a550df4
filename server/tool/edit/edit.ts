/*
 * Replaces a quoted piece of text in one existing file. A call resolves the path, passes the
 * access checks, and then hands `files.change` a callback that computes the new text from the
 * current one. A file that is missing or a quotation that doesn't fit makes the callback return a
 * failure instead of a change.
 */
import { Effect, Result, Schema } from "effect"
import { KnownFiles } from "#server/history/known-files.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { define } from "#server/tool/define.ts"
import { replace } from "#server/tool/edit/replace.ts"
import { findPath, projectPath } from "#server/tool/external-directory.ts"
import { asText, diffOf } from "#server/tool/file/change.ts"
import { changeText } from "#server/tool/file/line-endings.ts"
import { FileMutation } from "#server/tool/file/mutation.ts"
import { describeNewerLines, describeNewerText } from "#server/tool/file/newer-lines.ts"
import { askToSearch, refuseHidden } from "#server/tool/file/rules.ts"
import type { ToolContext } from "#server/tool/tool.ts"

/**
 * This asks for an exact quotation, although `replace` also accepts some that differ in
 * indentation, blanks or typographic marks.
 */
const description = `Replaces a piece of text in a file.

- Read the file first. Quote the text to replace as the file has it, without the line numbers that the read tool puts in front.
- oldString must occur exactly once. Quote the lines around it when it occurs more often, or set replaceAll to change every occurrence, for example to rename a term throughout a paper.
- newString takes the place of oldString as it is, so give it the indentation that it is to have.
- Prefer changing a file to rewriting it. The file keeps its encoding and its line endings.`

const parameters = Schema.Struct({
  filePath: Schema.String.annotate({ description: "The absolute path to the file to change" }),
  oldString: Schema.String.annotate({ description: "The text to replace" }),
  newString: Schema.String.annotate({ description: "The text to put in its place (must differ from oldString)" }),
  replaceAll: Schema.optionalKey(
    Schema.Boolean.annotate({ description: "Replace every occurrence of oldString (default false)" })
  )
})

export const EditTool = define(
  "edit",
  Effect.gen(function* () {
    // Both services are fetched once, when the tool is set up, and all calls share them.
    const files = yield* FileMutation
    const knownFiles = yield* KnownFiles
    return {
      description,
      parameters,
      announcesChanges: true,
      execute: Effect.fnUntraced(function* (args: typeof parameters.Type, context: ToolContext) {
        const { filePath, oldString, newString, replaceAll = false } = args
        const instance = yield* currentInstance
        const path = yield* findPath(instance.directory, filePath)
        // Both checks come before the text is matched, because the error for a misquoted block
        // contains lines of the file.
        yield* refuseHidden(context, path)
        yield* askToSearch(context, path, knownFiles)
        const { changes, diagnostics, errors } = yield* files.change(context, [path], (found, changed) => {
          const before = found.get(path)
          if (before === undefined) return Result.fail(notFound(path))
          // The first failure inside ends the generator and becomes the result, so no change is
          // returned for a text that could not be matched.
          return Result.gen(function* () {
            // The old and the new string go through the converter that `changeText` supplies along
            // with the text. Converting just one of them would let a difference in line endings
            // count as part of the edit. A failure keeps its `reason`, and only its message is
            // extended.
            const after = yield* changeText(yield* asText(before), (text, toLineFeeds) =>
              replace(text, toLineFeeds(oldString), toLineFeeds(newString), { all: replaceAll }).pipe(
                Result.mapError(
                  ({ reason, message }) =>
                    new ToolCallError({ reason, message: message + describeNewerText(path, changed) })
                )
              )
            )
            // `quoted` is the string as the model sent it, before the conversion of line endings.
            return [{ path, before, after, quoted: oldString }]
          })
        })
        // The callback returns a single change, so the first diff is the one for this file.
        return {
          title: projectPath(instance, path),
          output: `Edit applied successfully.${describeNewerLines(changes)}${errors}`,
          metadata: { filediff: changes.map(diffOf)[0], diagnostics }
        }
      })
    }
  })
)

const notFound = (path: string) =>
  new ToolCallError({ reason: "notFound", message: `File not found: ${path}. Use write to create a file.` })
