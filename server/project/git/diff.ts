// Parses the output of git's diff commands: lists of changed files, and patches.

import { isUtf8 } from "node:buffer"
import { Effect } from "effect"
import { guessEncoding } from "#common/encoding/encoding.ts"
import { splitNames, splitPairs, unquoteGitPath } from "#server/project/git/name.ts"
import { GitError, type GitOptions, runGit } from "#server/project/git/run.ts"
import { decodeName } from "#server/runtime/file/name-bytes.ts"

export type ChangeStatus = "added" | "deleted" | "modified"

/** A file as a tree holds it. */
export interface TreeEntry {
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

/** Arguments that make the output of `git diff` independent of the user's settings. */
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

/** Without this, git lists files whose timestamp alone has changed. */
export const onlyRealChanges = ["diff.autoRefreshIndex=true"]

/** Parses the output of "--raw -z". */
export const parseChanges = (output: Buffer) =>
  splitPairs(output).map(([state, path]): Change => {
    const [oldMode = "", mode = "", oldID = "", id = "", letter] = state.replace(/^:/, "").split(" ")
    const status = letter === "A" ? "added" : letter === "D" ? "deleted" : "modified"
    return { path, status, before: { mode: oldMode, id: oldID }, after: { mode, id } }
  })

/** Parses the output of "--numstat -z". */
export const parseCounts = (output: Buffer): ReadonlyMap<string, LineCounts> =>
  new Map(
    splitNames(output).map((line): [string, LineCounts] => {
      const [added, deleted, ...name] = line.split("\t")
      const path = name.join("\t")
      if (added === "-" || isPdf(path)) return [path, { additions: 0, deletions: 0, isBinary: true }]
      return [path, { additions: Number(added), deletions: Number(deleted), isBinary: false }]
    })
  )

/** Git takes a PDF without a zero byte near its beginning for text, but its lines are not worth showing. */
export const isPdf = (path: string) => /\.pdf$/i.test(path)

/** Retries a comparison that fails because a file was deleted meanwhile, as LaTeX does with its temporary files. */
export const retryWhileFilesVanish = <A>(comparing: Effect.Effect<A, GitError>) =>
  Effect.retry(comparing, {
    times: 5,
    while: ({ message }) => /^fatal: (stat '|unable to read files to diff)/m.test(message)
  })

/** Returns the patch between two states. `compared` holds the arguments that name them. */
export const readPatch = Effect.fnUntraced(function* (
  compared: readonly string[],
  gitOptions: GitOptions,
  { context = 3, maxOutputBytes }: PatchOptions = {}
): Effect.fn.Return<PatchOutput, GitError> {
  const args = [...plainDiff, `--unified=${context}`, ...compared]
  const { exitCode, stdout, stderr, truncated } = yield* runGit(args, { ...gitOptions, maxOutputBytes })
  if (exitCode !== 0) return yield* new GitError({ message: stderr.trim() || "git diff failed" })
  return { bytes: stdout, truncated }
}, retryWhileFilesVanish)

/** Returns the patch of each file as readable text. A file that became a link has two chunks. */
export function patchesByFile(output: PatchOutput): ReadonlyMap<string, string> {
  const patches = new Map<string, string>()
  for (const chunk of splitGitPatch(output)) {
    const file = fileFromPatchChunk(chunk)
    if (file !== undefined)
      patches.set(file, (patches.get(file) ?? "") + decodeChunk(isPdf(file) ? withoutLines(chunk) : chunk))
  }
  return patches
}

/** The header alone, for a file with too many changed lines to show. */
export const emptyPatch = (file: string) => `diff --git a/${file} b/${file}\n--- a/${file}\n+++ b/${file}\n`

/** Replaces the changed lines with git's line for binary files. */
function withoutLines(chunk: Buffer) {
  const start = chunk.indexOf("\n--- ")
  return start < 0 ? chunk : Buffer.concat([chunk.subarray(0, start), Buffer.from("\nBinary files differ\n")])
}

/**
 * Splits a patch into one chunk for each file. The last chunk of a truncated patch may be incomplete, and is dropped.
 */
export function splitGitPatch({ bytes, truncated }: PatchOutput) {
  const starts = bytes.subarray(0, chunkStart.length).toString() === chunkStart ? [0] : []
  for (let at = bytes.indexOf(`\n${chunkStart}`); at >= 0; at = bytes.indexOf(`\n${chunkStart}`, at + 1))
    starts.push(at + 1)
  const chunks = starts.map((start, index) => bytes.subarray(start, starts[index + 1]))
  return truncated ? chunks.slice(0, -1) : chunks
}

/**
 * Returns the file name of a chunk. Without renames, both halves of the header hold the same name, so its second half
 * is the name even if that contains " b/".
 */
export function fileFromPatchChunk(chunk: Buffer) {
  const sides = chunk.subarray(chunkStart.length, chunk.indexOf("\n"))
  const name = unquoteGitPath(decodeName(sides.subarray((sides.length + 1) / 2)))
  return name.startsWith("b/") ? name.slice("b/".length) : undefined
}

const chunkStart = "diff --git "

/** Decodes a chunk line by line: its header is UTF-8, and a change may convert a file from GB18030 to UTF-8. */
function decodeChunk(chunk: Buffer) {
  if (isUtf8(chunk)) return chunk.toString()
  const lines = chunk.toString("latin1").split("\n")
  const oldLines = lines.filter((line) => !isUtf8(Buffer.from(line, "latin1")))
  const oldDecoder = new TextDecoder(guessEncoding(Buffer.from(oldLines.join("\n"), "latin1"), "gb18030"))
  return lines
    .map((line) => Buffer.from(line, "latin1"))
    .map((line) => (isUtf8(line) ? line.toString() : oldDecoder.decode(line)))
    .join("\n")
}
