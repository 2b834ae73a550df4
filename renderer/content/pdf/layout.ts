// Calculates the places of a PDF's pages, all of the same width, and which of them need a picture.

export const PAGE_GAP = 12

export interface PageSize {
  width: number
  height: number
}

/**
 * Pages count from 1. A "place" is a page's number plus the fraction of it that is above, so it names the same line of
 * text at every width. A page's place begins with the gap above it.
 */
export function layOutPages(sizes: readonly PageSize[], width: number) {
  const starts = [0]
  for (const size of sizes) starts.push(starts.at(-1)! + PAGE_GAP + Math.round((width * size.height) / size.width))
  const end = starts.at(-1)!
  const startOf = (page: number) => starts[page - 1] ?? end
  const spanOf = (page: number) => startOf(page + 1) - startOf(page)

  function pageAt(y: number) {
    const pageBelow = starts.findIndex((start) => start > y)
    return Math.max(1, pageBelow < 0 ? sizes.length : pageBelow)
  }

  function placeAt(y: number) {
    const page = pageAt(y)
    return page + Math.max(0, y - startOf(page)) / (spanOf(page) || 1)
  }

  const yOf = (place: number) => startOf(Math.floor(place)) + (place % 1) * spanOf(Math.floor(place))

  /** Returns every page in view, then the nearest ones within a screen of it, up to `limit` in total. */
  function pagesNear(top: number, height: number, limit: number) {
    if (sizes.length === 0) return []
    const first = pageAt(top)
    const last = pageAt(top + height)
    const firstNear = pageAt(top - height)
    const lastNear = pageAt(top + 2 * height)
    const distance = (page: number) => (page < first ? first - page + 0.5 : Math.max(0, page - last))
    return Array.from({ length: lastNear - firstNear + 1 }, (_, offset) => firstNear + offset)
      .sort((one, other) => distance(one) - distance(other))
      .slice(0, Math.max(limit, last - first + 1))
  }

  return {
    width,
    height: end + PAGE_GAP,
    topOf: (page: number) => startOf(page) + PAGE_GAP,
    heightOf: (page: number) => spanOf(page) - PAGE_GAP,
    pageAt,
    placeAt,
    yOf,
    pagesNear
  }
}
