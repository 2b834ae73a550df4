import type { SelectedLineRange } from "./selection.ts"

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
  // Among changed lines: the nearest with the same words, or what has taken its place.
  const changed = now.slice(head, now.length - tail)
  const place = line - 1 - head
  const same = changed.flatMap((text, at) => (text === before[line - 1] ? [at] : []))
  const nearest = same.sort((a, b) => Math.abs(a - place) - Math.abs(b - place))[0]
  return nearest === undefined ? Math.max(1, Math.min(line, now.length - tail)) : head + 1 + nearest
}
