// The tool that searches in files.

import { basename, dirname, join } from "node:path"
import { Effect, Schema } from "effect"
import { documentType } from "#common/document/format.ts"
import type { FileMatch } from "#common/records/file.ts"
import { HEADING_PATTERN } from "#server/project/document/lines.ts"
import { noteOnIgnored } from "#server/project/ripgrep/ignored.ts"
import { grepWithCommands } from "#server/project/ripgrep/literal.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { define } from "#server/tool/define.ts"
import { assertExternalDirectoryEffect, findPath } from "#server/tool/external-directory.ts"
import { askToRead, disclosureIn, refuseDenied, refuseHidden } from "#server/tool/file/rules.ts"
import { sortNewestFirst } from "#server/tool/file/sort-newest-first.ts"
import { isSavedOutput } from "#server/tool/saved-output.ts"
import type { ToolContext } from "#server/tool/tool.ts"

const description = `Searches in the contents of files, quickly in folders of any size. Takes regular expressions such as "\\\\cite\\{.*2024" or "样本(量|数)" and gives the matching lines with their files and line numbers. The include parameter leaves out all but some files: "*.tex", "*.{md,txt}". Each line is searched by itself, so a match never spans two. Chinese characters count as letters: "\\bMQTT\\b" misses "用MQTT传", so leave "\\b" out or write "(?-u:\\b)". Files that git is told to ignore are left out, and the text of PDF and Office files is not searched: read those. You get 100 lines at most; to count matches, run rg in the shell where it is installed.`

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
        if (pattern === "") return yield* new ToolCallError({ reason: "invalid", message: "pattern is required" })
        yield* context.ask({ permission: "grep", patterns: [pattern], always: ["*"], metadata: args })
        const instance = yield* currentInstance
        const target = yield* findPath(instance.directory, path)
        yield* assertExternalDirectoryEffect(context, target, { onlyReads: true })

        const isFolder = yield* fs.isDir(target)
        if (!isFolder) yield* refuseDenied(context, "read", target)

        const place = isFolder ? { cwd: target } : { cwd: dirname(target), file: basename(target) }
        const { canSeeContent: accept, canSeeName } = yield* disclosureIn(context, place.cwd)
        // A denied folder fails like a missing one, so that the answer doesn't reveal whether it exists.
        const refuseIfHidden = refuseHidden(context, target)
        const { matches, reading } = yield* grepWithCommands(pattern, (one) =>
          ripgrep.grep({ ...place, pattern: one, ...(include && { include }), limit, accept })
        ).pipe(Effect.tapError(() => refuseIfHidden))
        const truncated = matches.length === limit
        const metadata = { matches: matches.length, truncated }
        if (matches.length === 0) {
          yield* refuseIfHidden
          const mayBeDocument = (isFolder && !include) || documentType(include || target) !== undefined
          const ignored = isFolder
            ? yield* noteOnIgnored(ripgrep, { cwd: target, pattern: include, accept: canSeeName })
            : ""
          const output = `No files found${ignored}${mayBeDocument ? `. ${documentNote}` : ""}`
          return { title: pattern, output, metadata }
        }

        const byFile = Map.groupBy(matches, ({ entry }) => join(place.cwd, entry.path))
        const files = yield* sortNewestFirst([...byFile.keys()])
        // Showing a line of a file needs the permission to read it.
        yield* askToRead(context, files, args)

        const groups = yield* Effect.forEach(files, (file) =>
          Effect.map(findHeadings(ripgrep, file), (headings) =>
            [`${file}:`, ...byFile.get(file)!.map((match) => formatMatch(match, headings))].join("\n")
          )
        )
        const head = `${countMatches(matches, reading)}${truncated ? " (more matches available)" : ""}`
        const notice = truncated ? ["(Results truncated. Consider using a more specific path or pattern.)"] : []
        return { title: pattern, output: `${head}\n${[...groups, ...notice].join("\n\n")}`, metadata }
      })
    }
  })
)

const documentNote =
  "PDF and Office files were not searched: read them. Of a long one, read only line 1 (limit 1): you are told in which file grep can search all of its text."

export const countMatches = ({ length }: readonly FileMatch[], reading: string) =>
  `Found ${length} matches${reading && `, ${reading}`}`

/** Returns the lines at which the pages, slides or sheets begin, if the file is the saved text of a document. */
export const findHeadings = (ripgrep: Ripgrep["Service"], path: string) =>
  isSavedOutput(path)
    ? ripgrep.grep({ cwd: dirname(path), file: basename(path), pattern: HEADING_PATTERN, limit: Infinity })
    : Effect.succeed([])

export function formatMatch(match: FileMatch, headings: readonly FileMatch[]) {
  const heading = headings.findLast(({ line }) => line <= match.line)
  return `  Line ${match.line}${heading ? ` ${heading.text}` : ""}: ${excerpt(match)}`
}

const maxLineLength = 500

/** Shortens a long line to the part around its first match. */
function excerpt({ text, submatches: [first] }: FileMatch) {
  if (text.length <= maxLineLength) return text
  // `start` counts bytes. A character has four at most, so the match can't begin before a quarter of that.
  const before = first === undefined ? 0 : text.indexOf(first.text, first.start / 4)
  const start = Math.max(0, Math.min(before - 100, text.length - maxLineLength))
  const part = text.slice(start, start + maxLineLength).toWellFormed()
  return `${start > 0 ? "…" : ""}${part}${start + maxLineLength < text.length ? "…" : ""}`
}
