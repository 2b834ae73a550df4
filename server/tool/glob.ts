// Finds files by their names.

import { resolve } from "node:path"
import { Effect, Schema } from "effect"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { define } from "#server/tool/define.ts"
import { assertExternalDirectoryEffect, projectPath } from "#server/tool/external-directory.ts"
import { type ToolContext } from "#server/tool/tool.ts"

const description = `Finds files by their names, quickly in folders of any size. Takes patterns such as "**/*.tex" or "chapters/**/*.md" and gives the paths of the files that match, newest first. When you are not sure of a name, try several patterns in one message.`

const parameters = Schema.Struct({
  pattern: Schema.String.annotate({ description: "The glob pattern to match files against" }),
  path: Schema.optionalKey(
    Schema.String.annotate({
      description:
        'The directory to search in; it must exist. Leave this field out to search in the working directory, and don\'t send a word like "undefined" or "null" for it.'
    })
  )
})

const limit = 100

/** Says to the model what was wrong with its call. */
class GlobError extends Schema.TaggedError<GlobError>()("GlobError", { message: Schema.String }) {}

export const GlobTool = define(
  "glob",
  Effect.gen(function* () {
    const fs = yield* FSUtil
    const ripgrep = yield* Ripgrep
    return {
      description,
      parameters,
      execute: Effect.fnUntraced(function* (args: typeof parameters.Type, context: ToolContext) {
        const { pattern, path = "" } = args
        yield* context.ask({ permission: "glob", patterns: [pattern], always: ["*"], metadata: args })
        const instance = yield* currentInstance
        const cwd = resolve(instance.directory, path)
        yield* assertExternalDirectoryEffect(context, cwd)
        if (!(yield* fs.isDir(cwd))) return yield* new GlobError({ message: `glob path must be a directory: ${cwd}` })

        const { items } = yield* ripgrep.glob({ cwd, pattern, limit })
        const truncated = items.length === limit
        const notice = `(Results are truncated: showing first ${limit} results. Consider using a more specific path or pattern.)`
        const found = items.length === 0 ? "No files found" : items.map((item) => item.path).join("\n")
        return {
          title: projectPath(instance, cwd),
          output: truncated ? `${found}\n\n${notice}` : found,
          metadata: { count: items.length, truncated }
        }
      })
    }
  })
)
