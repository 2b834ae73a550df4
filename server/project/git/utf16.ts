// Git treats UTF-16 text as binary. This converts both versions to UTF-8 to get their line changes.

import { mkdir, open, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { guessEncoding, decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { emptyPatch, patchesByFile, type PatchOptions, plainDiff } from "#server/project/git/diff.ts"
import { findBlobs, readBlobs } from "#server/project/git/objects.ts"
import { type GitOptions, runGit } from "#server/project/git/run.ts"
import { scratchFolder, tryFileWork } from "#server/project/git/scratch-folder.ts"

/** A version is the name of a blob or the content of a file, or undefined if the file doesn't exist. */
export interface Sides {
  readonly path: string
  readonly before: string | undefined
  readonly after: string | Uint8Array | undefined
}

export interface TextChange {
  readonly patch: string
  readonly additions: number
  readonly deletions: number
}

/** The limit for one file, and for all files of one comparison together. */
const MAX_BYTES = 20_000_000
const SAMPLE_BYTES = 4096

/** Returns the changes of the files that are UTF-16 text, and skips all others. */
export const utf16Changes = Effect.fnUntraced(function* (
  files: readonly Sides[],
  gitOptions: GitOptions,
  { context = 3, maxOutputBytes }: PatchOptions = {}
) {
  const changes = new Map<string, TextChange>()
  const texts = files.length === 0 ? [] : yield* readTexts(files, gitOptions)
  if (texts.length === 0) return changes

  const folder = yield* scratchFolder
  yield* tryFileWork(async () => {
    for (const side of ["a", "b"]) await mkdir(join(folder, side))
    for (const [index, { before, after }] of texts.entries()) {
      await writeFile(join(folder, `a/${index}`), before)
      await writeFile(join(folder, `b/${index}`), after)
    }
  })
  const args = [...plainDiff, "--no-index", "--no-prefix", `--unified=${context}`, "a", "b"]
  const { stdout, truncated } = yield* runGit(args, { cwd: folder, maxOutputBytes })
  for (const [index, patch] of patchesByFile({ bytes: stdout, truncated })) {
    const { path } = texts[Number(index)]!
    const hunks = patch.slice(patch.indexOf("\n@@ ") + 1)
    const count = (lines: RegExp) => hunks.match(lines)?.length ?? 0
    changes.set(path, { patch: emptyPatch(path) + hunks, additions: count(/^\+/gm), deletions: count(/^-/gm) })
  }
  return changes
}, Effect.scoped)

/** Returns undefined unless the file is UTF-16 text. Other files are not read beyond their first bytes. */
export async function readUtf16(path: string | Buffer) {
  await using file = await open(path).catch(() => undefined)
  if (file === undefined || (await file.stat()).size > MAX_BYTES) return undefined
  const { buffer, bytesRead } = await file.read(Buffer.alloc(SAMPLE_BYTES), 0, SAMPLE_BYTES, 0)
  return isUtf16(buffer.subarray(0, bytesRead)) ? file.readFile() : undefined
}

const isUtf16 = (bytes: Uint8Array) => guessEncoding(bytes.subarray(0, SAMPLE_BYTES)).startsWith("utf-16")

const readTexts = Effect.fnUntraced(function* (files: readonly Sides[], gitOptions: GitOptions) {
  const names = files.flatMap(({ before, after }) => [before, after].filter((side) => typeof side === "string"))
  const found = yield* findBlobs(names, gitOptions)
  let remainingBytes = MAX_BYTES
  const small = [...found.values()].filter(({ size }) => size <= remainingBytes && (remainingBytes -= size) >= 0)
  const blobs = yield* readBlobs([...new Set(small.map(({ id }) => id))], gitOptions)
  return files.flatMap(({ path, ...sides }) => {
    const contents = [sides.before, sides.after].map((side) =>
      typeof side === "string" ? blobs.get(found.get(side)?.id ?? "") : (side ?? Buffer.alloc(0))
    )
    if (!contents.some((bytes) => bytes && isUtf16(bytes))) return []
    const [before, after] = contents.map((bytes) => bytes && decodeAnyEncoding(bytes))
    const isText = before !== undefined && after !== undefined && !`${before}${after}`.includes("\0")
    return isText ? [{ path, before, after }] : []
  })
})
