// Searches file names and contents with ripgrep.

import { isUtf8 } from "node:buffer"
import { isAbsolute, join, normalize, relative } from "node:path"
import { Context, Effect, Glob, Layer } from "effect"
import { guessEncoding } from "#common/encoding/encoding.ts"
import type { FileEntry, FileMatch, Submatch } from "#common/records/file.ts"
import { isDevice } from "#server/project/endless-file.ts"
import { toGb18030Pattern } from "#server/project/ripgrep/pattern.ts"
import { type InvalidPatternError, RipgrepError, runRipgrep } from "#server/project/ripgrep/run.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"

export type SearchError = RipgrepError | InvalidPatternError

interface Query {
  readonly cwd: string
  readonly pattern: string
  /** The maximum number of results. A result of this length may be incomplete. */
  readonly limit: number
  /** Excludes files by their path, before the limit is applied. */
  readonly accept?: (path: string) => boolean
}

/** Paths are relative to `cwd` and unsorted. Files that git ignores are excluded. */
export class Ripgrep extends Context.Service<
  Ripgrep,
  {
    /**
     * Finds files whose path matches. Hidden files are only included if the pattern names them. A pattern without a
     * slash matches names in every folder; one that begins with "!" is negated.
     */
    readonly glob: (query: Query) => Effect.Effect<readonly FileEntry[], SearchError>
    /** Like `glob`, with options for hidden and ignored files and symbolic links. Interrupting it stops ripgrep. */
    readonly find: (
      query: Query & { readonly hidden?: boolean; readonly ignored?: boolean; readonly follow?: boolean }
    ) => Effect.Effect<readonly FileEntry[], SearchError>
    /**
     * Finds lines that match a regular expression. They don't include line ends, and those of one file are adjacent.
     */
    readonly grep: (
      query: Query & {
        readonly include?: string
        /** Searches a single file instead of the whole folder. */
        readonly file?: string
      }
    ) => Effect.Effect<readonly FileMatch[], SearchError>
  }
>()("@kestrune/Ripgrep") {
  static readonly layer = Layer.effect(Ripgrep, Effect.gen(make))
  static readonly node = LayerNode.make({ service: Ripgrep, layer: Ripgrep.layer, dependencies: [AppProcess.node] })
}

function* make() {
  const { spawn } = yield* AppProcess

  const files: Ripgrep["Service"]["find"] = ({ cwd, pattern, limit, accept = () => true, hidden, ignored, follow }) => {
    const filter = pathFilter(cwd, pattern)
    const parse = (record: string) => {
      const path = readName(record)
      return filter.matches(path) && accept(path) ? { path, type: "file" as const } : undefined
    }
    const scopeArguments = [
      ...(hidden ? ["--hidden"] : []),
      ...(ignored ? ["--no-ignore"] : []),
      ...(follow ? ["--follow"] : [])
    ]
    const args = [...ignoreFileErrors, "--files", "--null", ...scopeArguments, ...filter.args]
    return runRipgrep(spawn, { cwd, args, separator: "\0", parse }, limit)
  }

  return Ripgrep.of({
    glob: Effect.fn("Ripgrep.glob")(files),
    find: Effect.fn("Ripgrep.find")(files),

    grep: Effect.fn("Ripgrep.grep")(function* ({ cwd, pattern, include = "*", file, limit, accept = () => true }) {
      const filter = pathFilter(cwd, include)
      const parse = (record: string) => {
        const match = readMatch(record)
        return match && filter.matches(match.entry.path) && accept(match.entry.path) ? match : undefined
      }
      const targetArguments = file === undefined ? [...ignoreFileErrors, "."] : ["--", `./${file}`]
      const find = (...patterns: readonly string[]) => {
        // Patterns that the default engine doesn't support are run with PCRE2.
        const regexps = ["--engine=auto", "--crlf", ...patterns.map((one) => `--regexp=${one}`)]
        const args = [...lineFormat, ...filter.args, ...regexps, ...targetArguments]
        return runRipgrep(spawn, { cwd, args, separator: "\n", parse }, limit)
      }
      const gb18030Pattern = toGb18030Pattern(pattern)
      if (file !== undefined && (yield* Effect.promise(() => isDevice(join(cwd, file)))))
        return yield* new RipgrepError({ message: `${file} is not a file but a pipe or a device` })
      if (gb18030Pattern === undefined) return yield* find(pattern)
      // PCRE2 doesn't support byte patterns, so only the original pattern is searched then.
      return yield* Effect.catch(find(pattern, gb18030Pattern), () => find(pattern))
    })
  })
}

/** Ignores errors of unreadable files. A file that was requested by name should report them. */
const ignoreFileErrors = ["--no-messages"]

/**
 * Builds ripgrep's arguments and a filter for paths. Ripgrep's own "--glob" isn't used, since it also includes ignored
 * files that match. Case is ignored: cameras and measuring devices write "IMG_1.JPG" and "DATA.CSV".
 */
function pathFilter(cwd: string, pattern: string): { args: readonly string[]; matches: (path: string) => boolean } {
  if (pattern === "*") return { args: [], matches: () => true }
  if (pattern.startsWith("!")) {
    const { matches } = pathFilter(cwd, pattern.slice(1))
    return { args: [], matches: (path) => !matches(path) }
  }
  const relativePattern = withSlashes(isAbsolute(pattern) ? relative(cwd, pattern) : pattern).replace(/^(\.\/)+/, "")
  const wantedPattern = normalizeName(withSlashes(pattern).includes("/") ? relativePattern : `**/${relativePattern}`)
  // "[草稿] *.md" also matches files with these brackets in their names.
  const globs = [...new Set([wantedPattern, wantedPattern.replace(/(?<!\\)\[/g, "[[]")])].map((text) => Glob.make(text))
  const matchesHidden = /(^|[/{,])\./.test(relativePattern)
  // With a file type, ripgrep skips other files without reading them. It only matches names, and can't contain a colon.
  const [, name = ""] = /^(?:[^{[]*\/)?([^/:[\\]+)$/.exec(relativePattern) ?? []
  const isOneForm = name.normalize("NFC") === name.normalize("NFD")
  return {
    args: [
      ...(matchesHidden ? ["--hidden"] : []),
      ...(/^\**$/.test(name) || !isOneForm ? [] : [`--type-add=wanted:${inAnyCase(name)}`, "--type=wanted"])
    ],
    matches: (path) => {
      const text = normalizeName(path)
      return globs.some((glob) => Glob.match(glob, text))
    }
  }
}

/** macOS stores "ü" as two characters, so names are normalized. */
const normalizeName = (path: string) => withSlashes(path).normalize("NFC").toLowerCase()

const inAnyCase = (glob: string) =>
  glob.replace(/\p{L}/gu, (letter) => {
    const lower = letter.toLowerCase()
    const upper = letter.toUpperCase()
    return lower === upper ? letter : `[${lower}${upper}]`
  })

/** Stand before and behind each match. */
const matchStart = "\x1E\x01\x1F"
const matchEnd = "\x1E\x02\x1F"
const maxSubmatches = 100

/**
 * A line is printed as path, zero byte, line:offset:text. Ripgrep's JSON output has no size limit: a data file in a
 * single line would be printed whole, with a record for each of its matches.
 */
const lineFormat = [
  "--no-heading",
  "--with-filename",
  "--null",
  "--line-number",
  "--byte-offset",
  `--replace=${matchStart}\${0}${matchEnd}`,
  "--max-columns=65536",
  "--max-columns-preview"
]

function readMatch(record: string): FileMatch | undefined {
  const [, name, line, offset, marked = ""] = /^(.*?)\0(\d+):(\d+):(.*)$/s.exec(record) ?? []
  if (name === undefined) return undefined
  const [beginning = "", ...rest] = marked.replace(/\r$/, "").split(matchStart)
  let bytes = beginning
  const ranges: { readonly start: number; readonly end: number }[] = []
  for (const piece of rest) {
    const [match = "", ...between] = piece.split(matchEnd)
    ranges.push({ start: bytes.length, end: bytes.length + match.length })
    bytes += match + between.join("")
  }
  const decode = decoderOf(bytes)
  const submatches = ranges
    .slice(0, maxSubmatches)
    .map(({ start, end }): Submatch => ({ text: decode(bytes.slice(start, end)), start, end }))
  const entry = { path: normalize(readName(name)), type: "file" as const }
  return { entry, line: Number(line), offset: Number(offset), text: decode(bytes), submatches }
}

/** In the output of `runRipgrep`, each character stands for one byte. */
const readName = (bytes: string) => (/[\x80-\xFF]/.test(bytes) ? decoderOf(bytes)(bytes) : bytes)

/** Decodes parts of a text in the encoding of the whole. */
function decoderOf(whole: string) {
  const bytes = Buffer.from(whole, "latin1")
  const decoder = new TextDecoder(isUtf8(bytes) ? "utf-8" : guessEncoding(bytes, "gb18030"), { ignoreBOM: true })
  return (part: string) => decoder.decode(Buffer.from(part, "latin1"))
}
