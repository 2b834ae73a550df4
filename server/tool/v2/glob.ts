// The tool that finds files by name.

import { join, resolve } from "node:path"
import { Effect, Schema } from "effect"
import { FileEntry } from "#common/records/file.ts"
import { Search } from "#server/project/file/search.ts"
import { noteOnIgnored } from "#server/project/ripgrep/ignored.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { assertPermission, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { fileRules } from "#server/tool/v2/file/rules.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"

const description = `Finds files by their names, quickly in folders of any size. Takes glob patterns such as "**/*.tex" or "chapters/**/*.md" and gives the paths of the files that match. Files that git is told to ignore, such as compiled PDFs, are left out: look for those with a command. Narrow a search with a relative path, and bound it with limit.`

export const searchPath = Schema.optionalKey(
  Schema.String.annotate({ description: "Relative directory to search. Defaults to the active Location." })
)
const Positive = Schema.Int.check(Schema.isGreaterThan(0))

const input = Schema.Struct({
  pattern: Schema.String.annotate({ description: "Glob pattern to match files against" }),
  path: searchPath,
  limit: Schema.optionalKey(Positive.annotate({ description: "Maximum results to return" }))
})

const output = Schema.Struct({
  files: Schema.Array(FileEntry),
  /** What to tell the model if there are none. */
  note: Schema.String
})

/** More would not fit into a model's context, and a location can be a whole disk. */
const maxFiles = 20_000

/**
 * Building this node registers the tool. The listed nodes supply the services that `toolLayer` and
 * `make` ask for, so a new service in `make` needs its node here.
 */
export const globTool = LayerNode.makeLocationNode({
  name: "tool/glob",
  layer: toolLayer("glob", Effect.gen(make)),
  dependencies: [Location.node, PermissionV2.node, Ripgrep.node, Search.node, ToolsV2.node]
})

function* make() {
  const { directory } = yield* Location
  const permission = yield* PermissionV2
  const ripgrep = yield* Ripgrep
  const search = yield* Search

  // `execute` gives the files and a note. The structured result keeps only the files, while the
  // model gets text with absolute paths.
  return ToolV2.make({
    description,
    input,
    output,
    structured: Schema.Array(FileEntry),
    toStructuredOutput: ({ output }) => output.files,
    toModelOutput: ({ output: { files, note } }) => {
      const paths = files.map(({ path }) => join(directory, path))
      // Speaks only of the cap of 20,000. A search with `limit: 50` that finds 50 files gets no
      // such line, because the caller set that bound.
      const rest = paths.length === maxFiles ? ["", "(There are more files. Narrow the search.)"] : []
      // Without files both lists are empty, so the joined text is empty too and the fallback with
      // the note takes its place.
      return [{ type: "text", text: [...paths, ...rest].join("\n") || `No files found${note}` }]
    },
    execute: (args, context) =>
      Effect.gen(function* () {
        const metadata = { root: args.path ?? ".", ...args }
        // Asks for the pattern, before anything is searched. Which of the matching files may be
        // named is decided by the rules below.
        yield* assertPermission(context, permission, {
          action: "glob",
          resources: [args.pattern],
          save: ["*"],
          metadata
        })
        const rules = yield* fileRules(context, permission, directory)
        const cwd = resolve(directory, args.path ?? "")
        // The model gets paths and no content, so the predicate for names is enough. The search
        // and the note below both get it, so that neither goes by looser rules than the other.
        const { canSeeName: accept } = yield* rules.disclosureIn(cwd)
        // The smaller limit wins: 50 stays 50, while 50,000 or no limit at all becomes 20,000.
        const files = yield* search.glob({ ...args, limit: Math.min(args.limit ?? maxFiles, maxFiles), accept })
        // Looked up only for an empty result, the one case in which `toModelOutput` prints it.
        const note = files.length === 0 ? yield* noteOnIgnored(ripgrep, { cwd, pattern: args.pattern, accept }) : ""
        return { files, note }
      }).pipe(withFailureMessage(`Unable to find files matching ${args.pattern}`))
  })
}
