// Finds a text in the lines of a file, and the matches' places in the rows that are drawn.

import type { Line } from "#renderer/review/file/code/code-content.ts"
import { lineOfNode } from "#renderer/review/file/code/code-rows.ts"
import type { LinePlace } from "#renderer/review/file/props.ts"

export interface Match extends LinePlace {
  start: number
  end: number
}

/** The text stays as it is: in lower case "İ" is two units long, which would shift what follows. */
export function scan(lines: Iterable<Line>, query: string) {
  const matches: Match[] = []
  if (!query) return matches
  const pattern = new RegExp(query.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&"), "giu")
  for (const { text, lineNumber, side } of lines) {
    for (const found of text.matchAll(pattern))
      matches.push({ lineNumber, side, start: found.index, end: found.index + found[0].length })
  }
  return matches
}

export function drawnRanges(root: ShadowRoot, matches: readonly Match[]) {
  const rows = { additions: new Map<number, Element>(), deletions: new Map<number, Element>() }
  for (const row of root.querySelectorAll("[data-line]")) {
    const line = lineOfNode(row)
    if (line) rows[line.side].set(line.lineNumber, row)
  }
  const ranges = new Map<Match, Range>()
  for (const match of matches) {
    const row = rows[match.side ?? "additions"].get(match.lineNumber)
    const range = row && rangeIn(row, match)
    if (range) ranges.set(match, range)
  }
  return ranges
}

/** The highlighter splits a line into many text nodes. */
function rangeIn(row: Element, { start, end }: Match) {
  const [range, walker] = [new Range(), document.createTreeWalker(row, NodeFilter.SHOW_TEXT)]
  let before = 0
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    if (start >= before && start < before + node.length) range.setStart(node, start - before)
    if (end <= before + node.length) {
      range.setEnd(node, end - before)
      return range
    }
    before += node.length
  }
}
