// Separates texts in TeX's bitmap fonts. pdf.js takes all of these for one font and joins their texts, so that the "3" of "−3"
// would be in the font of "−", where its code is that of "∋".

import type { PDFPageProxy, TextItem } from "pdfjs-dist/types/src/display/api.js"
import { type Letter, lettersOf } from "#common/document/pdf/letters.ts"
import { LEFT, rightOf } from "#common/document/pdf/text-item.ts"
import { isWithin } from "#common/document/pdf/unmapped.ts"

export async function separateFonts(
  page: PDFPageProxy,
  items: readonly TextItem[],
  isDrawn: (item: TextItem) => boolean
) {
  if (!items.some(isDrawn)) return items
  const letters = (await lettersOf(page)).filter(({ text }) => text.trim() !== "")
  // Names tell what a character is in any font.
  if (letters.every(({ code }) => code === undefined)) return items
  return items.flatMap((item) => (isDrawn(item) ? separateItem(item, letters) : [item]))
}

function separateItem(item: TextItem, letters: readonly Letter[]) {
  const drawn = letters.filter((letter) => isWithin(item, letter))
  const places = Array.from(item.str.matchAll(/\S/gu), ({ index }) => index)
  const starts = [...drawn.keys()].filter((index) => drawn[index]!.font !== drawn[index - 1]?.font)
  if (starts.length < 2 || drawn.length !== places.length) return [item]
  return starts.map((start, part): TextItem => {
    const end = starts[part + 1]
    const { font, left } = drawn[start]!
    return {
      ...item,
      str: item.str.slice(places[start], end && places[end]),
      fontName: font,
      width: (end ? drawn[end]!.left : rightOf(item)) - left,
      transform: item.transform.with(LEFT, left),
      hasEOL: item.hasEOL && !end
    }
  })
}
