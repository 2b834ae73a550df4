import { resolve } from "node:path"
import { Effect, Result, Schema } from "effect"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { define } from "#server/tool/define.ts"
import { projectPath } from "#server/tool/external-directory.ts"
import { asText } from "#server/tool/file/change.ts"
import { FileMutation } from "#server/tool/file/mutation.ts"
import { newFile, splitBom, withPlainLineEnds } from "#server/tool/file/text.ts"
import { type ToolContext } from "#server/tool/tool.ts"

const description = `Creates a file, or replaces everything that a file holds.

- Read an existing file first, and keep in content whatever is to stay: the old text is gone afterwards.
- To change a part of a file, use the edit tool.
- Create files only when the task needs them. Missing folders are created.`

const parameters = Schema.Struct({
  content: Schema.String.annotate({ description: "The content to write to the file" }),
  filePath: Schema.String.annotate({
    description: "The absolute path to the file to write (must be absolute, not relative)"
  })
})

class FileChangedError extends Schema.TaggedError<FileChangedError>()("FileChangedError", {
  path: Schema.String
}) {
  override get message() {
    return `${this.path} was changed by somebody else in the meantime. Nothing was written. Read the file again before you change it.`
  }
}

export const WriteTool = define(
  "write",
  Effect.gen(function* () {
    const files = yield* FileMutation
    return {
      description,
      parameters,
      execute: Effect.fnUntraced(function* ({ content, filePath }: typeof parameters.Type, context: ToolContext) {
        const instance = yield* currentInstance
        const path = resolve(instance.directory, filePath)
        const { bom, text } = splitBom(content)
        const { changes, diagnostics, errors } = yield* files.change(context, [path], (found, changedMeanwhile) =>
          Result.gen(function* () {
            if (changedMeanwhile) return yield* Result.fail(new FileChangedError({ path }))
            const before = found.get(path)
            const format = before === undefined ? newFile : (yield* asText(before)).format
            const after = { text: withPlainLineEnds(text, format), format: { ...format, bom: format.bom || bom } }
            return [{ path, ...(before !== undefined && { before }), after }]
          })
        )
        return {
          title: projectPath(instance, path),
          output: `Wrote file successfully.${errors}`,
          metadata: { diagnostics, filepath: path, exists: changes[0]?.before !== undefined }
        }
      })
    }
  })
)
