// The tool that searches in files and in the saved output of tools.

import { basename, dirname, isAbsolute, join, relative, resolve } from "node:path"
import { Effect, Schema } from "effect"
import { FileMatch } from "#common/records/file.ts"
import { Search } from "#server/project/file/search.ts"
import { noteOnIgnored } from "#server/project/ripgrep/ignored.ts"
import { grepWithCommands } from "#server/project/ripgrep/literal.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { isOnOtherHost } from "#server/runtime/file/path.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { ruleNames } from "#server/tool/external-directory.ts"
import { approvalToRead } from "#server/tool/file/rules.ts"
import { countMatches, findHeadings, formatMatch } from "#server/tool/grep.ts"
import { isSavedOutput } from "#server/tool/saved-output.ts"
import { assertPermission, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { fileRules } from "#server/tool/v2/file/rules.ts"
import { searchPath } from "#server/tool/v2/glob.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"

/**
 * Two backslashes in this template literal stand for one, so the model reads \\cite\{.*2024: a
 * regex for a literal \cite{ with 2024 later on the same line.
 */
const description = `Searches in the contents of files, quickly in folders of any size. Takes regular expressions such as "\\\\cite\\{.*2024" or "样本(量|数)" and gives the matching lines with their files and line numbers; of a long line you get the part around the match. Each line is searched by itself, so a match never spans two. Files that git is told to ignore are left out, and the text of PDF and Office files is not searched. Narrow a search with a relative path, choose files with include, and bound the matches with limit. It also searches in the file that holds a tool's long output or a document's text: give that file's absolute path.`

const input = Schema.Struct({
  pattern: Schema.String.annotate({ description: "Regex pattern to search for in file contents" }),
  path: searchPath,
  include: Schema.optionalKey(
    Schema.String.annotate({ description: 'File glob that selects the files to search (e.g. "*.md", "*.{tex,bib}")' })
  ),
  limit: Schema.optionalKey(
    Schema.Int.check(Schema.isGreaterThan(0)).annotate({ description: "Maximum matches to return" })
  )
})

const output = Schema.Struct({
  matches: Schema.Array(FileMatch),
  /** The pages, slides or sheets if the searched file is the saved text of a document. */
  headings: Schema.Array(FileMatch),
  /** How the pattern was read, or empty. */
  reading: Schema.String,
  /** What to tell the model if there are no matches. */
  note: Schema.String
})

/** More would not fit into a model's context, and every line of a data file may match. */
const maxMatches = 5000

export const grepTool = LayerNode.makeLocationNode({
  name: "tool/grep",
  layer: toolLayer("grep", Effect.gen(make)),
  dependencies: [FSUtil.node, Location.node, PermissionV2.node, Ripgrep.node, Search.node, ToolsV2.node]
})

function* make() {
  const fs = yield* FSUtil
  const { directory } = yield* Location
  const permission = yield* PermissionV2
  const ripgrep = yield* Ripgrep
  const search = yield* Search

  // Runs ripgrep on a single saved file, with its folder as the working directory and its name as
  // the file. The pattern that reaches ripgrep is the one grepWithCommands hands to the callback,
  // not necessarily the one that was asked for.
  const searchOutput = Effect.fnUntraced(function* (path: string, pattern: string, limit: number) {
    const { matches, reading } = yield* grepWithCommands(pattern, (one) =>
      ripgrep.grep({ cwd: dirname(path), file: basename(path), pattern: one, limit })
    )
    // The path is made relative to the project because formatMatches joins it to the directory
    // again. With the directory /a/b, /tmp/x becomes ../../tmp/x here and /tmp/x again in the
    // text.
    const entry = { path: relative(directory, path), type: "file" as const }
    // Without matches the headings would never be shown, so the second pass over the file is
    // skipped.
    const headings = matches.length > 0 ? yield* findHeadings(ripgrep, path) : []
    return { matches: matches.map((match) => ({ ...match, entry })), headings, reading, note: "" }
  })

  return ToolV2.make({
    description,
    input,
    output,
    structured: Schema.Array(FileMatch),
    // Headings, reading and note serve only the text for the model; the structured result is the
    // bare list of matches.
    toStructuredOutput: ({ output }) => output.matches,
    toModelOutput: ({ output }) => [{ type: "text", text: formatMatches(directory, output) }],
    execute: (args, context) =>
      Effect.gen(function* () {
        const { pattern, path = "." } = args
        const metadata = { root: ".", ...args }
        // Asked before the path is looked at. The resource is the pattern, and a saved approval
        // covers every pattern.
        yield* assertPermission(context, permission, { action: "grep", resources: [pattern], save: ["*"], metadata })
        // A limit above the cap is lowered and not refused: none gives 5000, 20 stays 20 and 9000
        // becomes 5000.
        const limit = Math.min(args.limit ?? maxMatches, maxMatches)
        // Saved output is handled apart from the project, so this return comes before the file
        // rules and the read request below. A relative path doesn't take this branch.
        if (isAbsolute(path) && isSavedOutput(path)) return yield* searchOutput(path, pattern, limit)

        const target = resolve(directory, path)
        // The search refuses other computers, so they aren't contacted to find out what the path is.
        const isFolder = isOnOtherHost(directory, target) || (yield* fs.isDir(target))
        const isFile = !isFolder && (yield* fs.existsSafe(target))
        const rules = yield* fileRules(context, permission, directory)
        // A denied file gives the same empty result as a search without matches, so the answer
        // doesn't tell that it exists. A folder isn't tested here; its files are filtered through
        // `accept`.
        if (!isFolder && (yield* rules.isDenied("read", target))) return nothing
        const folder = isFolder ? target : dirname(target)
        // The rules are evaluated for the folder, also if only one of its files is searched. The
        // empty name passed to canSeeName below asks about the folder itself.
        const { canSeeContent: accept, canSeeName } = yield* rules.disclosureIn(folder)
        // Only describes the search. It runs when it is yielded below, which makes it possible to
        // wrap it first so that its errors turn into an empty result.
        const found = grepWithCommands(pattern, (one) =>
          search.grep({ ...args, pattern: one, path: isFile ? target : folder, limit, accept })
        )
        // An error would reveal that a hidden folder exists.
        const { matches, reading } = yield* canSeeName("") ? found : Effect.orElseSucceed(found, () => nothing)
        // Showing a line of a file needs the permission to read it.
        const files = [...new Set(matches.map(({ entry }) => resolve(directory, entry.path)))]
        const project = { directory, worktree: directory }
        // The set above has already merged matches of one file, so ten matches in one file ask for
        // that file once. A file can have several rule names, hence the flattening.
        const resources = (yield* Effect.forEach(files, (file) => ruleNames(project, file))).flat()
        // The files are known only after the search has run, so this second request comes late. No
        // line leaves the tool until it is granted.
        yield* assertPermission(context, permission, {
          action: "read",
          resources,
          save: approvalToRead(resources),
          metadata,
          root: directory
        })
        // The note is limited to folders whose name may be seen. Otherwise its text could
        // distinguish a hidden folder from one without matches.
        const hasNothing = isFolder && matches.length === 0 && canSeeName("")
        const note = hasNothing
          ? yield* noteOnIgnored(ripgrep, { cwd: target, pattern: args.include, accept: canSeeName })
          : ""
        return { matches, headings: [], reading, note }
      }).pipe(withFailureMessage(`Unable to grep for ${args.pattern}`))
  })
}

const nothing = { matches: [], headings: [], reading: "", note: "" }

/**
 * Puts a file's path above its run of matches, with a blank line between files. Two matches in
 * a.md and one in b.md give the path of a.md, two lines, a blank line, the path of b.md and one
 * line. This relies on matches of a file being adjacent, or its path would be repeated.
 */
function formatMatches(directory: string, { matches, headings, reading, note }: typeof output.Type) {
  // The note follows without a separator, so it has to bring its own.
  if (matches.length === 0) return `No files found${note}`
  const lines = matches.flatMap((match, index) => {
    const { path } = match.entry
    // Undefined for the first match, which therefore gets a path but no blank line above it.
    const before = matches[index - 1]
    const isSameFile = before?.entry.path === path
    return [
      ...(isSameFile ? [] : [...(before === undefined ? [] : [""]), `${join(directory, path)}:`]),
      formatMatch(match, headings)
    ]
  })
  // Compares with the cap and not with the limit of the call, so a search with limit 20 that gives
  // 20 matches has no such line.
  const rest = matches.length === maxMatches ? ["", "(There are more matches. Narrow the search.)"] : []
  return [countMatches(matches, reading), ...lines, ...rest].join("\n")
}
