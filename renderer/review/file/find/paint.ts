// Shows matches as the page's named highlights, or as boxes over the text in a browser that has none.

import { scrollParent } from "#renderer/kit/scroll/parent.ts"

/**
 * `current` is told from the others by identity, so it has to be the very object that is in
 * `ranges`, not an equal copy.
 */
export function paintMatches(overlay: HTMLElement, ranges: Iterable<Range>, current: Range | undefined) {
  if (!("highlights" in CSS)) return paintBoxes(overlay, [...ranges], current)
  const others = new Highlight()
  for (const range of ranges) if (range !== current) others.add(range)
  CSS.highlights.set("kestrune-find", others)
  // Without a current match an empty highlight is set, which takes the place of the one from the
  // last call.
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
  // A wrapped paragraph may be taller than the view.
  const scroller = scrollParent(wrapper)
  const middle = scroller ? scroller.getBoundingClientRect().top + scroller.clientHeight / 2 : innerHeight / 2
  const scrolled = scroller ?? window
  // This moves the match's own top to the middle: with a scroller at 100 that is 600 high, the
  // middle is 400, and a match at 700 scrolls on by 300.
  scrolled.scrollBy(0, range.getBoundingClientRect().top - middle)
}

/**
 * A match that wraps over two lines has two rectangles and so gets two boxes. Their places count
 * from the overlay's corner, as the rectangles are relative to the window.
 */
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
