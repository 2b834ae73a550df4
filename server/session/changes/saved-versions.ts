// What a text has contained while a command ran: decides which versions are kept, and which of them the command has
// overwritten. No system tells who has written a version.

import type { KnownEdit } from "#server/project/snapshot/revert/known-edits.ts"
import { sameBytes } from "#server/tool/file/stored-files.ts"

/** A program may write a file again and again. */
const maxVersions = 8
/** So many versions of one file would leave no room for others. The latest one is kept whatever its size. */
const maxFileBytes = 32 * 1024 ** 2

/** Adds a version that somebody has saved, among the edits of file tools. Leaves out those that live on in later ones. */
export function addVersion(edits: readonly KnownEdit[], content: Buffer): readonly KnownEdit[] {
  if (sameBytes(edits.at(-1)?.after, content)) return edits
  const version = versionOf(content)
  const others = edits.filter((edit) => !isVersion(edit) || !sameBytes(edit.after, content))
  const last = others.at(-1)
  // The text was only continued. A growing log has one version too.
  if (last !== undefined && isVersion(last) && removedBytes(last.after, content) === 0)
    return [...others.slice(0, -1), version]
  let all = [...others, version]
  while (areTooMany(all)) all = withoutSmallestLoss(all)
  return all
}

function areTooMany(edits: readonly KnownEdit[]) {
  const { length } = versionsIn(edits)
  return length > maxVersions || (length > 1 && versionsBytes(edits) > maxFileBytes)
}

/** A version that somebody has saved is noted as an edit that changes nothing. */
export const versionOf = (content: Uint8Array): KnownEdit => ({ before: content, after: content, isOwn: false })

export const versionsIn = (edits: readonly KnownEdit[]) => edits.filter(isVersion).map(({ after }) => after)

export const withoutVersions = (edits: readonly KnownEdit[]) => edits.filter((edit) => !isVersion(edit))

export const versionsBytes = (edits: readonly KnownEdit[]) =>
  versionsIn(edits).reduce((sum, { length }) => sum + length, 0)

const isVersion = (edit: KnownEdit): edit is KnownEdit & { readonly after: Uint8Array } =>
  !edit.isOwn && edit.after !== undefined && edit.before === edit.after

/** Leaves out the version of which the next one has lost least. */
function withoutSmallestLoss(edits: readonly KnownEdit[]) {
  const losses = edits.slice(0, -1).map((edit, index) => {
    const next = edits[index + 1]?.before
    return isVersion(edit) && next !== undefined ? removedBytes(edit.after, next) : Infinity
  })
  return edits.toSpliced(losses.indexOf(Math.min(...losses)), 1)
}

/** Returns how much of a text the next one has replaced, as if it had been edited in one place. */
function removedBytes(text: Uint8Array, next: Uint8Array) {
  const length = Math.min(text.length, next.length)
  let start = 0
  while (start < length && text[start] === next[start]) start++
  let end = 0
  while (end < length - start && text[text.length - 1 - end] === next[next.length - 1 - end]) end++
  return text.length - start - end
}

interface History {
  /** The text before the command. */
  readonly start: string
  readonly versions: readonly string[]
  /** The text after it. */
  readonly end: string
}

/**
 * Returns the place of the last version with a passage that was written while the command ran, and of which nothing is left
 * after it, or -1. A sentence that was only reworded isn't missing.
 */
export const findOverwritten = ({ start, versions, end }: History) =>
  versions.findLastIndex((version, index) =>
    // Since the start, a program may have written the whole text anew.
    [start, versions[index - 1] ?? start].some(
      // Programs replace words, but seldom add one and then bring the old text back.
      (before) => hasLostPassage(before, version, end) || (end === start && /\p{L}/u.test(insertionIn(before, version)))
    )
  )

/** Returns what was added to a text in one place, if nothing was removed. */
function insertionIn(before: string, after: string) {
  let start = 0
  while (start < before.length && before[start] === after[start]) start++
  return after.endsWith(before.slice(start)) ? after.slice(start, after.length - before.length + start) : ""
}

/** Long enough to be rare, and short enough for a few Chinese words. */
const pieceLength = 5
/** A program may replace a word, and then another one. */
const minPieces = 3
/** So many pieces of a passage may still be somewhere in the text by chance. */
const maxLeftShare = 1 / 4
/** Searching a long text for a whole chapter would take too long. */
const maxLines = 100
const maxPieces = 20

function hasLostPassage(before: string, version: string, end: string) {
  const [oldLines, lines, endLines] = [before, version, end].map((text) => new Set(text.split(/\r?\n/)))
  const goneLines = [...oldLines!].filter((line) => !lines!.has(line))
  // A program has written the whole text anew.
  if (goneLines.length > 1 && goneLines.length > oldLines!.size / 2) return false
  const newLines = [...lines!].filter((line) => !oldLines!.has(line) && !endLines!.has(line))
  return newLines
    .slice(0, maxLines)
    .flatMap((line) => passagesOf(line, before))
    .some((pieces) => pieces.filter((piece) => end.includes(piece)).length <= pieces.length * maxLeftShare)
}

/** Returns what a line has that the earlier text lacks: passages, as lists of their pieces. */
function passagesOf(line: string, before: string) {
  // Programs write new figures into old texts.
  const pieces = (line.match(pieceForm) ?? []).filter((piece) => /\p{L}{2}/u.test(piece)).slice(-maxPieces)
  const passages: string[][] = [[]]
  for (const [index, piece] of pieces.entries()) {
    if (!before.includes(piece)) passages.at(-1)!.push(piece)
    // A single piece may be in the earlier text by chance.
    else if (before.includes(pieces[index + 1] ?? "")) passages.push([])
  }
  return passages.filter(({ length }) => length >= minPieces)
}

const pieceForm = new RegExp(`.{1,${pieceLength}}`, "gu")
