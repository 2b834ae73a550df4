// Finds a query in a file's lines, and marks the matches in the rows that are drawn.

import type { Line } from "#renderer/content/file/code/code-content.ts"
import { lineOfNode } from "#renderer/content/file/code/code-rows.ts"
import type { LinePlace } from "#renderer/content/file/props.ts"
import { scrollParent } from "#renderer/kit/scroll/parent.ts"

export interface Match extends LinePlace {
  start: number
  end: number
}

/** Searches case-insensitively without lowercasing: "İ" becomes two characters, which would shift all that follows. */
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

/** Marks matches with CSS highlights, or with boxes over the text in browsers without them. */
export function paintMatches(overlay: HTMLElement, ranges: Iterable<Range>, current: Range | undefined) {
  if (!("highlights" in CSS)) return paintBoxes(overlay, [...ranges], current)
  const others = new Highlight()
  for (const range of ranges) if (range !== current) others.add(range)
  CSS.highlights.set("kestrune-find", others)
  CSS.highlights.set("kestrune-find-current", current ? new Highlight(current) : new Highlight())
}

export function clearMatches(overlay: HTMLElement) {
  overlay.replaceChildren()
  if (!("highlights" in CSS)) return
  CSS.highlights.delete("kestrune-find")
  CSS.highlights.delete("kestrune-find-current")
}

export function centreMatch(range: Range, wrapper: HTMLElement) {
  range.startContainer.parentElement?.scrollIntoView({ block: "center", inline: "nearest" })
  // A wrapped paragraph may be taller than the view, so the match itself is centered.
  const scroller = scrollParent(wrapper)
  const middle = scroller ? scroller.getBoundingClientRect().top + scroller.clientHeight / 2 : innerHeight / 2
  const scrolled = scroller ?? window
  scrolled.scrollBy(0, range.getBoundingClientRect().top - middle)
}

function paintBoxes(overlay: HTMLElement, ranges: Range[], current: Range | undefined) {
  const origin = overlay.getBoundingClientRect()
  const boxes = ranges.flatMap((range) =>
    [...range.getClientRects()].map(({ left, top, width, height }) => {
      const box = document.createElement("div")
      const place = { left: left - origin.left, top: top - origin.top, width, height }
      for (const [name, pixels] of Object.entries(place)) box.style.setProperty(name, `${Math.round(pixels)}px`)
      box.toggleAttribute("data-current", range === current)
      return box
    })
  )
  overlay.replaceChildren(...boxes)
}

/** Returns the DOM range of a match. The highlighter splits a line into many text nodes. */
function rangeIn(row: Element, { start, end }: Match) {
  const range = new Range()
  const walker = document.createTreeWalker(row, NodeFilter.SHOW_TEXT)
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
