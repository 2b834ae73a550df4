// The loosest matches for an edit: blocks whose first and last line are as quoted, and whose inner lines are similar.

import { TextDiff } from "effect"
import { haveSameWords, keepFileMarks } from "#server/tool/edit/keep-file-marks.ts"
import { withPlainMarks } from "#server/tool/edit/marks.ts"
import {
  type Edit,
  linesAt,
  type Place,
  type Replacer,
  searchLines,
  type TextLines
} from "#server/tool/edit/replacer.ts"
import { isSimilar, similarity, SIMILARITY_THRESHOLD } from "#server/tool/edit/similarity.ts"

type Lines = readonly string[]

interface Block {
  readonly first: number
  /** As returned by `normalizeLine`. */
  readonly lines: Lines
}

const normalizeLine = (line: string) => withPlainMarks(line.trim())

/** Finds the most similar block of about the quoted size. Yields every block if several are equally similar. */
export const BlockAnchorReplacer: Replacer = function* (file, edit) {
  const wanted = searchLines(edit).map(normalizeLine)
  let bestBlocks: Block[] = []
  let bestScore = SIMILARITY_THRESHOLD
  for (const block of findAnchoredBlocks(file, wanted, Math.max(1, Math.floor(wanted.length / 4)))) {
    const score = meanSimilarity(block.lines, wanted, bestScore)
    if (score > bestScore) bestBlocks = []
    if (score >= bestScore) bestBlocks.push(block)
    bestScore = Math.max(bestScore, score)
  }
  for (const block of bestBlocks) yield placeOf(file, block, edit)
}

/** Finds blocks of the quoted size in which at least half of the inner lines equal the quoted ones. */
export const ContextAwareReplacer: Replacer = function* (file, edit) {
  const wanted = searchLines(edit).map(normalizeLine)
  for (const block of findAnchoredBlocks(file, wanted, 0)) {
    const pairs = innerPairs(block.lines, wanted).filter(([actual, expected]) => actual !== "" || expected !== "")
    const equal = pairs.filter(([actual, expected]) => actual === expected)
    if (2 * equal.length >= pairs.length) yield placeOf(file, block, edit)
  }
}

/** Yields blocks that begin with the first quoted line, end with the last one, and have about the quoted size. */
const findAnchoredBlocks = function* (file: TextLines, wanted: Lines, tolerance: number): Generator<Block> {
  const head = wanted[0]!
  const tail = wanted.at(-1)!
  if (wanted.length < 3 || head === "" || tail === "") return
  const lines = file.lines.map(normalizeLine)
  let last = 0
  for (let first = lines.indexOf(head); first !== -1; first = lines.indexOf(head, first + 1)) {
    if (last < first + 2) last = lines.indexOf(tail, first + 2)
    if (last === -1) return
    if (Math.abs(last + 1 - first - wanted.length) <= tolerance) yield { first, lines: lines.slice(first, last + 1) }
  }
}

const innerPairs = (block: Lines, wanted: Lines) =>
  wanted.slice(1, Math.min(block.length, wanted.length) - 1).map((line, index) => [block[index + 1]!, line] as const)

/** Returns 0 early once the result can't reach `least`. */
function meanSimilarity(block: Lines, wanted: Lines, least: number) {
  const pairs = innerPairs(block, wanted)
  let sum = 0
  for (const [index, [actual, expected]] of pairs.entries()) {
    const laterPairs = pairs.length - index - 1
    const needed = least * pairs.length - sum - laterPairs
    if (needed > 1 + 1e-9) return 0
    if (actual !== "" || expected !== "") sum += similarity(actual, expected, needed)
  }
  return sum / pairs.length
}

/**
 * Applies the difference between the old and the new text to the block. Lines that the edit doesn't change stay as they
 * are in the file. Those that it does change must be quoted word for word.
 */
function placeOf(file: TextLines, { first, lines: { length } }: Block, edit: Edit): Place {
  const old = searchLines(edit)
  const block = file.lines.slice(first, first + length)
  const alignedLines = align(block, old)
  const result: Lines[] = []
  let replaced: { readonly actual: string; readonly quoted: string } | undefined
  let line = 0
  for (const { _tag, items } of TextDiff.diff(old, edit.new.split("\n"), { maxEdits: 1000 })) {
    if (_tag === "Insert") {
      result.push(replaced === undefined ? items : [keepFileMarks(replaced.actual, replaced.quoted, items.join("\n"))])
      continue
    }
    const lines = alignedLines.slice(line, (line += items.length)).flat()
    replaced = _tag === "Equal" ? undefined : { actual: lines.join("\n"), quoted: items.join("\n") }
    if (replaced === undefined) result.push(lines)
    else if (!haveSameWords(replaced.actual, replaced.quoted)) {
      return { ...linesAt(file, first, length, edit), misquoted: replaced.actual || block.join("\n") }
    }
  }
  return linesAt(file, first, length, { ...edit, new: result.flat().join("\n") })
}

/** The lines of the block for each quoted line: none if the model invented it, several if it skipped some. */
function align(block: Lines, old: Lines): readonly Lines[] {
  let next = 0
  return old.map((quoted, index) => {
    const start = next
    const surplus = () => block.length - next - (old.length - index)
    const isHere = () => next < block.length && resembles(block[next]!, quoted)
    if (surplus() < 0 && !isHere()) return []
    while (surplus() > 0 && (index === old.length - 1 || !isHere())) next++
    return block.slice(start, ++next)
  })
}

const resembles = (actual: string, quoted: string) => isSimilar(normalizeLine(actual), normalizeLine(quoted))
