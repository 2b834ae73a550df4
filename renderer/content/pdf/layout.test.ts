/*
 * Checks in which order pages near the visible part are listed.
 */
import { expect, test } from "vitest"
import { layOutPages } from "#renderer/content/pdf/layout.ts"

const A4 = { width: 210, height: 297 }

test.for([
  { top: 0, pages: [1, 2] },
  { top: 4 * 309, pages: [5, 6, 4] }
])("the pages in view are drawn first, then the next ones: at $top", ({ top, pages }) => {
  const layout = layOutPages(
    Array.from({ length: 9 }, () => A4),
    210
  )
  // At 1236 only page 5 is in view; page 6 has distance 1, page 4 has 1.5.
  expect(layout.pagesNear(top, 200, 3)).toEqual(pages)
})
