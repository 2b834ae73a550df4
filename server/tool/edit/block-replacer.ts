// The loosest readings of an edit: a block of lines that begins and ends as quoted, and resembles the quotation between.

import { TextDiff } from "effect"
import { type Edit, linesAt, type Replacer, searchLines, type TextLines } from "#server/tool/edit/replacer.ts"
import { isSimilar, similarity, SIMILARITY_THRESHOLD } from "#server/tool/edit/similarity.ts"

type Lines = readonly string[]

interface Block {
  readonly first: number
  /** Trimmed. */
  readonly lines: Lines
}

/** The block of about the quoted size whose lines are most like the quoted ones. Blocks that tie are all named. */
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

/** Blocks of the quoted size in which at least half of the inner lines are the quoted ones. */
export const ContextAwareReplacer: Replacer = function* (file, edit) {
  const wanted = searchLines(edit).map((line) => line.trim())
  for (const block of anchored(file, wanted, 0)) {
    const pairs = innerPairs(block.lines, wanted).filter(([actual, expected]) => actual !== "" || expected !== "")
    const equal = pairs.filter(([actual, expected]) => actual === expected)
    if (2 * equal.length >= pairs.length) yield* placeOf(file, block, edit)
  }
}

/** From each line like the first one wanted to the next like the last one, where that makes about as many lines. */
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

/** Gives up, with 0, as soon as `least` is out of reach. */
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
 * Does to the block what turns the old lines into the new ones. What the model leaves alone stays as the file has it,
 * and the block is no place at all when a line would go that the model did not quote.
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

/** For each quoted line, the lines of the block that it stands for: none if it is made up, more if some were left out. */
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
