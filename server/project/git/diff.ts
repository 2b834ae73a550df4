// What git's diff commands print: lists of changed files, and patches.

import { isUtf8 } from "node:buffer"
import { Effect } from "effect"
import { decodeName, splitNames, unquoteGitPath } from "#server/project/git/name.ts"
import { GitError, type GitOptions, runGit } from "#server/project/git/run.ts"

export type ChangeStatus = "added" | "deleted" | "modified"

/** A file as a tree holds it. */
interface TreeEntry {
  readonly mode: string
  readonly id: string
}

export interface Change {
  readonly path: string
  readonly status: ChangeStatus
  readonly before: TreeEntry
  readonly after: TreeEntry
}

export interface LineCounts {
  readonly additions: number
  readonly deletions: number
  readonly isBinary: boolean
}

export interface PatchOutput {
  readonly bytes: Buffer
  readonly truncated: boolean
}

export interface PatchOptions {
  readonly context?: number | undefined
  readonly maxOutputBytes?: number | undefined
}

/** Makes `git diff` print the same whatever the user has configured. */
export const plainDiff = [
  "diff",
  "--no-color",
  "--no-ext-diff",
  "--no-textconv",
  "--no-renames",
  "--no-relative",
  "--submodule=short",
  "--src-prefix=a/",
  "--dst-prefix=b/"
]

/** Else a file that was merely touched is listed. */
export const onlyRealChanges = ["diff.autoRefreshIndex=true"]

/** The output of "--raw -z". */
export function parseChanges(output: Buffer): Change[] {
  const fields = splitNames(output)
  return Array.from({ length: fields.length / 2 }, (_, index) => {
    const [oldMode = "", mode = "", oldID = "", id = "", letter] = fields[2 * index]!.slice(1).split(" ")
    const status = letter === "A" ? "added" : letter === "D" ? "deleted" : "modified"
    return { path: fields[2 * index + 1]!, status, before: { mode: oldMode, id: oldID }, after: { mode, id } }
  })
}

/** The output of "--numstat -z". */
export const parseCounts = (output: Buffer): ReadonlyMap<string, LineCounts> =>
  new Map(
    splitNames(output).map((line): [string, LineCounts] => {
      const [added, deleted, ...name] = line.split("\t")
      const path = name.join("\t")
      if (added === "-" || isPdf(path)) return [path, { additions: 0, deletions: 0, isBinary: true }]
      return [path, { additions: Number(added), deletions: Number(deleted), isBinary: false }]
    })
  )

/** One without a zero byte near its beginning is text to git, and nobody wants to read its innards. */
const isPdf = (path: string) => /\.pdf$/i.test(path)

/** A file that is taken away while git compares it, as compilers do with theirs, ends the whole comparison. */
export const whileFilesVanish = <A>(comparing: Effect.Effect<A, GitError>) =>
  Effect.retry(comparing, {
    times: 5,
    while: ({ message }) => /^fatal: (stat '|unable to read files to diff)/m.test(message)
  })

/** `compared` are the arguments that say what is compared with what. */
export const readPatch = Effect.fnUntraced(function* (
  compared: readonly string[],
  place: GitOptions,
  { context = 3, maxOutputBytes }: PatchOptions = {}
): Effect.fn.Return<PatchOutput, GitError> {
  const args = [...plainDiff, `--unified=${context}`, ...compared]
  const { exitCode, stdout, stderr, truncated } = yield* runGit(args, { ...place, maxOutputBytes })
  if (exitCode !== 0) return yield* new GitError({ message: stderr.trim() || "git diff failed" })
  return { bytes: stdout, truncated }
}, whileFilesVanish)

/** Each file's patch, to be shown. A file that became a link has two chunks. */
export function patchesByFile(output: PatchOutput): ReadonlyMap<string, string> {
  const patches = new Map<string, string>()
  for (const chunk of splitGitPatch(output)) {
    const file = fileFromPatchChunk(chunk)
    if (file !== undefined)
      patches.set(file, (patches.get(file) ?? "") + readable(isPdf(file) ? withoutLines(chunk) : chunk))
  }
  return patches
}

/** Of a file whose lines are too many to be shown. */
export const emptyPatch = (file: string) => `diff --git a/${file} b/${file}\n--- a/${file}\n+++ b/${file}\n`

/** What git prints of a binary file. */
function withoutLines(chunk: Buffer) {
  const start = chunk.indexOf("\n--- ")
  return start < 0 ? chunk : Buffer.concat([chunk.subarray(0, start), Buffer.from("\nBinary files differ\n")])
}

/** The last chunk of a truncated patch may be cut, and is dropped. */
export function splitGitPatch({ bytes, truncated }: PatchOutput) {
  const starts = bytes.subarray(0, header.length).toString() === header ? [0] : []
  for (let at = bytes.indexOf(`\n${header}`); at >= 0; at = bytes.indexOf(`\n${header}`, at + 1)) starts.push(at + 1)
  const chunks = starts.map((start, index) => bytes.subarray(start, starts[index + 1]))
  return truncated ? chunks.slice(0, -1) : chunks
}

/** Without renames both sides of a header name one file, so its second half is the name, also with " b/" in it. */
export function fileFromPatchChunk(chunk: Buffer) {
  const sides = chunk.subarray(header.length, chunk.indexOf("\n"))
  const name = unquoteGitPath(decodeName(sides.subarray((sides.length + 1) / 2)))
  return name.startsWith("b/") ? name.slice("b/".length) : undefined
}

const header = "diff --git "

/** Line by line, since the header is UTF-8 and a change may be the very conversion of an old Chinese file. */
function readable(chunk: Buffer) {
  if (isUtf8(chunk)) return chunk.toString()
  const chinese = new TextDecoder("gb18030")
  const lines = chunk.toString("latin1").split("\n")
  return lines
    .map((line) => Buffer.from(line, "latin1"))
    .map((line) => (isUtf8(line) ? line.toString() : chinese.decode(line)))
    .join("\n")
}
