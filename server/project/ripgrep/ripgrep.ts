// Names and contents of files, found by ripgrep.

import { isUtf8 } from "node:buffer"
import { isAbsolute, relative, resolve } from "node:path"
import { Context, Effect, Glob, Layer } from "effect"
import { inGb18030 } from "#server/project/ripgrep/pattern.ts"
import {
  type Found,
  type InvalidPatternError,
  type RipgrepError,
  type RipgrepRun,
  runRipgrep
} from "#server/project/ripgrep/run.ts"
import { AppProcess } from "#server/runtime/child-process.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface FoundFile {
  /** Absolute. */
  readonly path: string
  readonly modifiedMs: number
}
export interface FoundLine extends FoundFile {
  readonly line: number
  /** The whole line, or of a long one the part around its first match. */
  readonly text: string
}

export class Ripgrep extends Context.Service<
  Ripgrep,
  {
    /**
     * Files whose path matches, newest first; ignored files are left out, and hidden ones unless the pattern names them.
     * A pattern without a slash matches names in every folder; one that begins with "!" matches the others.
     */
    readonly glob: (input: {
      readonly cwd: string
      readonly pattern: string
      readonly limit: number
    }) => Effect.Effect<Found<FoundFile>, RipgrepError | InvalidPatternError>
    /** Lines that match a regular expression, those of the newest file first. */
    readonly grep: (input: {
      readonly cwd: string
      readonly pattern: string
      readonly include?: string
      /** A single file instead of the whole folder. */
      readonly file?: string
      readonly limit: number
    }) => Effect.Effect<Found<FoundLine>, RipgrepError | InvalidPatternError>
  }
>()("@kestrune/Ripgrep") {
  static readonly layer = Layer.effect(Ripgrep, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Ripgrep,
    layer: Ripgrep.layer,
    dependencies: [AppProcess.node, FSUtil.node]
  })
}

function* make() {
  const { spawn } = yield* AppProcess
  const fs = yield* FSUtil

  const modifiedTimes = Effect.fnUntraced(function* (paths: Iterable<string>) {
    const times = new Map<string, number>()
    const look = (path: string) =>
      Effect.match(fs.stat(path), {
        onFailure: () => {}, // it has gone since
        onSuccess: ({ modifiedMs }) => void times.set(path, modifiedMs)
      })
    yield* Effect.forEach(new Set(paths), look, { concurrency: 32, discard: true })
    return times
  })

  /** Only what was found is sorted: to sort all, ripgrep would walk the whole folder on a single thread. */
  const newestFirst = Effect.fnUntraced(function* <Item extends { readonly path: string }>(
    run: RipgrepRun<Item>,
    limit: number
  ) {
    const found = yield* runRipgrep(spawn, run, limit)
    const times = yield* modifiedTimes(found.items.map(({ path }) => path))
    const items = found.items
      .flatMap((item) => {
        const modifiedMs = times.get(item.path)
        return modifiedMs === undefined ? [] : [{ ...item, modifiedMs }]
      })
      .toSorted((one, other) => other.modifiedMs - one.modifiedMs)
    return { items, truncated: found.truncated }
  })

  return Ripgrep.of({
    glob: Effect.fn("Ripgrep.glob")(function* ({ cwd, pattern, limit }) {
      const wanted = pathFilter(cwd, pattern)
      const parse = (record: string) => {
        const path = decode(record)
        return wanted.matches(path) ? { path: resolve(cwd, path) } : undefined
      }
      return yield* newestFirst(
        { cwd, args: [...anyFile, "--files", "--null", ...wanted.args], separator: "\0", parse },
        limit
      )
    }),

    grep: Effect.fn("Ripgrep.grep")(function* ({ cwd, pattern, include, file, limit }) {
      const wanted = include === undefined ? undefined : pathFilter(cwd, include)
      const parse = (record: string) => {
        const [, name, line, column, text] = /^(.*)\0(\d+):(\d+):(.*?)\r?$/s.exec(record) ?? []
        if (name === undefined) return undefined
        const path = resolve(cwd, decode(name))
        if (wanted?.matches(relative(cwd, path)) === false) return undefined
        return { path, line: Number(line), text: excerpt(text!, Number(column) - 1) }
      }
      const where = file === undefined ? [...anyFile, "."] : ["--", file]
      const find = (...patterns: ReadonlyArray<string>) => {
        const regexps = patterns.map((one) => `--regexp=${one}`)
        const args = [...lineFormat, ...(wanted?.args ?? []), ...regexps, ...where]
        return newestFirst({ cwd, args, separator: "\n", parse }, limit)
      }
      const national = inGb18030(pattern)
      if (national === undefined) return yield* find(pattern)
      // The full engine knows no bytes.
      return yield* Effect.catch(find(pattern, national), () => find(pattern))
    })
  })
}

/** Passes over files in silence that cannot be read; one that was asked for by name is another matter. */
const anyFile = ["--no-messages"]

/** The path, a zero byte, then line:column:text. Patterns that the fast engine doesn't know go to the full one. */
const lineFormat = [
  "--no-heading",
  "--with-filename",
  "--null",
  "--line-number",
  "--column",
  "--max-columns=65536",
  "--max-columns-preview",
  "--engine=auto"
]

/** Ripgrep's own "--glob" would also bring back the ignored files that match, so it is not used. */
const pathFilter = (
  cwd: string,
  pattern: string
): { args: ReadonlyArray<string>; matches: (path: string) => boolean } => {
  if (pattern.startsWith("!")) {
    const { matches } = pathFilter(cwd, pattern.slice(1))
    return { args: [], matches: (path) => !matches(path) }
  }
  const below = isAbsolute(pattern) ? relative(cwd, pattern) : pattern.replace(/^(\.\/)+/, "")
  const glob = Glob.make(below.includes("/") ? below : `**/${below}`)
  const namesHidden = /(^|[/{,])\./.test(below)
  // A file type spares ripgrep the look into other files. It speaks of names only, and cannot hold a colon.
  const [, name] = /^(?:[^{[]*\/)?([^/:]+)$/.exec(below) ?? []
  return {
    args: [
      ...(namesHidden ? ["--hidden"] : []),
      ...(name === undefined || /^\**$/.test(name) ? [] : [`--type-add=wanted:${name}`, "--type=wanted"])
    ],
    matches: (path) => Glob.match(glob, path)
  }
}

const decode = (bytes: string) => {
  const buffer = Buffer.from(bytes, "latin1")
  return isUtf8(buffer) ? buffer.toString() : new TextDecoder("gb18030").decode(buffer)
}

const maxLineLength = 500

const excerpt = (bytes: string, match: number) => {
  const line = decode(bytes)
  if (line.length <= maxLineLength) return line
  const before = decode(bytes.slice(0, match)).length
  const start = Math.max(0, Math.min(before - 100, line.length - maxLineLength))
  const part = line.slice(start, start + maxLineLength).toWellFormed()
  return `${start > 0 ? "…" : ""}${part}${start + maxLineLength < line.length ? "…" : ""}`
}
