/*
 * Lets the model write a whole file in one call. The given path is resolved against the directory
 * of the current instance, and the mutation service then gets that one path along with a
 * replacement of the entire text. The changes, diagnostics and error text that come back from it
 * make up the result.
 */
import { Effect, Schema } from "effect"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { define } from "#server/tool/define.ts"
import { findPath, projectPath } from "#server/tool/external-directory.ts"
import { FileMutation } from "#server/tool/file/mutation.ts"
import { replaceWhole } from "#server/tool/file/replace-whole.ts"
import type { ToolContext } from "#server/tool/tool.ts"

const description = `Creates a file, or replaces everything that a file holds.

- Read all of an existing file first, and keep in content whatever is to stay: the old text is gone afterwards.
- To change a part of a file, use the edit tool.
- Create files only when the task needs them. Missing folders are created.`

const parameters = Schema.Struct({
  content: Schema.String.annotate({ description: "The content to write to the file" }),
  filePath: Schema.String.annotate({
    description: "The absolute path to the file to write (must be absolute, not relative)"
  })
})

export const WriteTool = define(
  "write",
  Effect.gen(function* () {
    const files = yield* FileMutation
    return {
      description,
      parameters,
      announcesChanges: true,
      execute: Effect.fnUntraced(function* ({ content, filePath }: typeof parameters.Type, context: ToolContext) {
        const instance = yield* currentInstance
        const path = yield* findPath(instance.directory, filePath)
        const { changes, diagnostics, errors } = yield* files.change(context, [path], replaceWhole(path, content))
        // `exists` describes the time before the write: it is false when the first change has no
        // `before`, or when there is no change at all. An empty string in `before` still counts as
        // an existing file.
        return {
          title: projectPath(instance, path),
          output: `Wrote file successfully.${errors}`,
          metadata: { diagnostics, filepath: path, exists: changes[0]?.before !== undefined }
        }
      })
    }
  })
)
