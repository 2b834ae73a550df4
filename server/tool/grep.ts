// Finds lines in files.

import { dirname, resolve } from "node:path"
import { Effect, Schema } from "effect"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { define } from "#server/tool/define.ts"
import { assertExternalDirectoryEffect, ruleNames } from "#server/tool/external-directory.ts"
import { type ToolContext } from "#server/tool/tool.ts"

const description = `Searches in the contents of files, quickly in folders of any size. Takes regular expressions such as "\\\\cite\\{.*2024" or "样本(量|数)" and gives the matching lines with their files and line numbers. The include parameter leaves out all but some files: "*.tex", "*.{md,txt}". You get 100 lines at most; to count matches, run rg in the shell where it is installed.`

const parameters = Schema.Struct({
  pattern: Schema.String.annotate({ description: "The regex pattern to search for in file contents" }),
  path: Schema.optionalKey(
    Schema.String.annotate({
      description: "The directory to search in. Defaults to the current working directory."
    })
  ),
  include: Schema.optionalKey(
    Schema.String.annotate({ description: 'File pattern to include in the search (e.g. "*.md", "*.{tex,bib}")' })
  )
})

const limit = 100

/** Says to the model what was wrong with its call. */
class GrepError extends Schema.TaggedError<GrepError>()("GrepError", { message: Schema.String }) {}

export const GrepTool = define(
  "grep",
  Effect.gen(function* () {
    const fs = yield* FSUtil
    const ripgrep = yield* Ripgrep
    return {
      description,
      parameters,
      execute: Effect.fnUntraced(function* (args: typeof parameters.Type, context: ToolContext) {
        const { pattern, path = "", include } = args
        if (pattern === "") return yield* new GrepError({ message: "pattern is required" })
        yield* context.ask({ permission: "grep", patterns: [pattern], always: ["*"], metadata: args })
        const instance = yield* currentInstance
        const target = resolve(instance.directory, path)
        yield* assertExternalDirectoryEffect(context, target)

        const place = (yield* fs.isDir(target)) ? { cwd: target } : { cwd: dirname(target), file: target }
        const filter = include !== undefined && { include }
        const { items } = yield* ripgrep.grep({ ...place, pattern, ...filter, limit })
        const truncated = items.length === limit
        const metadata = { matches: items.length, truncated }
        if (items.length === 0) return { title: pattern, output: "No files found", metadata }

        // Whoever sees a line of a file reads it.
        const files = [...new Set(items.map((item) => item.path))]
        const patterns = (yield* Effect.forEach(files, (file) => ruleNames(instance, file))).flat()
        yield* context.ask({ permission: "read", patterns, always: ["*"], metadata: args })

        const lines = [`Found ${items.length} matches${truncated ? " (more matches available)" : ""}`]
        for (const [index, item] of items.entries()) {
          if (item.path !== items[index - 1]?.path) lines.push(...(index > 0 ? [""] : []), `${item.path}:`)
          lines.push(`  Line ${item.line}: ${item.text}`)
        }
        if (truncated) lines.push("", "(Results truncated. Consider using a more specific path or pattern.)")
        return { title: pattern, output: lines.join("\n"), metadata }
      })
    }
  })
)
