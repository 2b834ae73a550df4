// The tool that finds files by name.

import { join } from "node:path"
import { Effect, Schema } from "effect"
import { noteOnIgnored } from "#server/project/ripgrep/ignored.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { define } from "#server/tool/define.ts"
import { assertExternalDirectoryEffect, findPath, projectPath } from "#server/tool/external-directory.ts"
import { disclosureIn } from "#server/tool/file/rules.ts"
import { sortNewestFirst } from "#server/tool/file/sort-newest-first.ts"
import type { ToolContext } from "#server/tool/tool.ts"

const description = `Finds files by their names, quickly in folders of any size. Takes patterns such as "**/*.tex" or "chapters/**/*.md" and gives the paths of the files that match, newest first. Files that git is told to ignore, such as compiled PDFs, are left out: look for those with a command. When you are not sure of a name, try several patterns in one message.`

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
/** Compares the dates of this many matches at most, so that a search of a whole disk ends. */
const maxCompared = 200_000

const notices = {
  truncated: `(Results are truncated: showing first ${limit} results. Consider using a more specific path or pattern.)`,
  notAllCompared: "(Too many files match to compare them all: there may be newer ones.)"
}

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
        const cwd = yield* findPath(instance.directory, path)
        yield* assertExternalDirectoryEffect(context, cwd, { onlyReads: true })
        const { canSeeName: accept } = yield* disclosureIn(context, cwd)
        if (!accept("") || !(yield* fs.isDir(cwd))) {
          return yield* new ToolCallError({ reason: "noFolder", message: `glob path must be a directory: ${cwd}` })
        }

        const entries = yield* ripgrep.glob({ cwd, pattern, limit: maxCompared, accept })
        const items = (yield* sortNewestFirst(entries.map((entry) => join(cwd, entry.path)))).slice(0, limit)
        const truncated = items.length === limit
        const note = items.length === 0 ? yield* noteOnIgnored(ripgrep, { cwd, pattern, accept }) : ""
        const output = [
          items.length === 0 ? `No files found${note}` : items.join("\n"),
          ...(truncated ? [notices.truncated] : []),
          ...(entries.length === maxCompared ? [notices.notAllCompared] : [])
        ]
        return {
          title: projectPath(instance, cwd),
          output: output.join("\n\n"),
          metadata: { count: items.length, truncated }
        }
      })
    }
  })
)
