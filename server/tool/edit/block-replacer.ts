// The loosest matches for an edit: blocks whose first and last line are as quoted, and whose inner lines are similar.

import { TextDiff } from "effect"
import { type Edit, linesAt, type Replacer, searchLines, type TextLines } from "#server/tool/edit/replacer.ts"
import { isSimilar, similarity, SIMILARITY_THRESHOLD } from "#server/tool/edit/similarity.ts"

type Lines = readonly string[]

interface Block {
  readonly first: number
  /** Without white space at both ends. */
  readonly lines: Lines
}

/** Finds the most similar block of about the quoted size. Yields every block if several are equally similar. */
export const BlockAnchorReplacer: Replacer = function* (file, edit) {
  const wanted = searchLines(edit).map((line) => line.trim())
  let best: Block[] = []
  let least = SIMILARITY_THRESHOLD
  for (const block of anchored(file, wanted, Math.max(1, Math.floor(wanted.length / 4)))) {
    const score = meanSimilarity(block.lines, wanted, least)
    if (score > least) best = []
    if (score >= least) best.push(block)
    least = Math.max(least, score)
  }
  for (const block of best) yield* placeOf(file, block, edit)
}

/** Finds blocks of the quoted size in which at least half of the inner lines equal the quoted ones. */
export const ContextAwareReplacer: Replacer = function* (file, edit) {
  const wanted = searchLines(edit).map((line) => line.trim())
  for (const block of anchored(file, wanted, 0)) {
    const pairs = innerPairs(block.lines, wanted).filter(([actual, expected]) => actual !== "" || expected !== "")
    const equal = pairs.filter(([actual, expected]) => actual === expected)
    if (2 * equal.length >= pairs.length) yield* placeOf(file, block, edit)
  }
}

/** Yields blocks that begin with the first quoted line, end with the last one, and have about the quoted size. */
const anchored = function* (file: TextLines, wanted: Lines, tolerance: number): Generator<Block> {
  const [head, tail] = [wanted[0]!, wanted.at(-1)!]
  if (wanted.length < 3 || head === "" || tail === "") return
  const lines = file.lines.map((line) => line.trim())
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
    const needed = least * pairs.length - sum - (pairs.length - index - 1)
    if (needed > 1 + 1e-9) return 0
    if (actual !== "" || expected !== "") sum += similarity(actual, expected, needed)
  }
  return sum / pairs.length
}

/**
 * Applies the difference between the old and the new text to the block. Lines that the edit doesn't change stay as they
 * are in the file. Yields nothing if the edit would remove a line that the model did not quote.
 */
const placeOf = function* (file: TextLines, { first, lines: { length } }: Block, edit: Edit) {
  const old = searchLines(edit)
  const own = align(file.lines.slice(first, first + length), old)
  const result: Lines[] = []
  let line = 0
  for (const { _tag, items } of TextDiff.diff(old, edit.new.split("\n"), { maxEdits: 1000 })) {
    if (_tag === "Insert") {
      result.push(items)
      continue
    }
    for (const quoted of items) {
      const lines = own[line++]!
      if (_tag === "Equal") result.push(lines)
      else if (!lines.every((actual) => actual.trim() === "" || resembles(actual, quoted))) return
    }
  }
  yield linesAt(file, first, length, { ...edit, new: result.flat().join("\n") })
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

const resembles = (actual: string, quoted: string) => isSimilar(actual.trim(), quoted.trim())
