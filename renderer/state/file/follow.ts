import type { SelectedLineRange } from "./selection.ts"

const MAX_NEIGHBOURS = 20

/** Where the commented lines stand once the text around them has changed. Old lines of a diff stay where they are. */
export function followLines(range: SelectedLineRange, before: readonly string[], now: readonly string[]) {
  const { start, end, side, endSide = side } = range
  const lineNow = (line: number, of: typeof side) => (of === "deletions" ? line : followLine(line, before, now))
  return { ...range, start: lineNow(start, side), end: lineNow(end, endSide) }
}

function followLine(line: number, before: readonly string[], now: readonly string[]) {
  const shorter = Math.min(before.length, now.length)
  let head = 0
  while (head < shorter && before[head] === now[head]) head++
  let tail = 0
  while (tail < shorter - head && before.at(-1 - tail) === now.at(-1 - tail)) tail++

  if (line <= head) return line
  if (line > before.length - tail) return line + now.length - before.length
  // Among changed lines: the one with the same words and the most of the same neighbours, or what has taken its place.
  const same = now.flatMap((text, at) =>
    at >= head && at < now.length - tail && text === before[line - 1] ? [at] : []
  )
  const ranked = same.map((at) => ({ at, neighbours: sharedNeighbours(line - 1, before, at, now) }))
  const distance = ({ at }: { at: number }) => Math.abs(at - (line - 1))
  const [best] = ranked.sort((a, b) => b.neighbours - a.neighbours || distance(a) - distance(b))
  return best ? best.at + 1 : Math.max(1, Math.min(line, now.length - tail))
}

/** Blank lines and those that open or close an equation all read the same. */
function sharedNeighbours(from: number, before: readonly string[], to: number, now: readonly string[]) {
  const count = (step: 1 | -1) => {
    let shared = 0
    while (shared < MAX_NEIGHBOURS && before[from + step * (shared + 1)] === now[to + step * (shared + 1)]) shared++
    return shared
  }
  return count(-1) + count(1)
}
