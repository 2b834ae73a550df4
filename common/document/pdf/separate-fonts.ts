// Separates texts in TeX's bitmap fonts. pdf.js takes all of these for one font and joins their texts, so that the "3" of "−3"
// would be in the font of "−", where its code is that of "∋".

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"
import type { Letter } from "#common/document/pdf/letters.ts"
import { bottomOf, isBlank, LEFT, rightOf } from "#common/document/pdf/text-item.ts"
import { isWithin } from "#common/document/pdf/unmapped.ts"

/** In pieces of text, which can be blanks. */
const BESIDE = 3

export function separateFonts(
  items: readonly TextItem[],
  allLetters: readonly Letter[],
  isDrawn: (item: TextItem) => boolean
) {
  const letters = allLetters.filter(({ text }) => text.trim() !== "")
  // Names tell what a character is in any font.
  if (letters.every(({ code }) => code === undefined)) return items
  const unsized = new Set(letters.filter(({ size }) => size === undefined).map(({ font }) => font))
  const separated = items.flatMap((item) => (isDrawn(item) ? separateItem(item, letters) : [item]))
  return sizeSigns(separated, unsized)
}

/** Gives a sign whose font has no size that of the text beside it on its line, such as the "6" of an exponent "−6". */
function sizeSigns(items: readonly TextItem[], unsized: ReadonlySet<string>) {
  const isSized = ({ fontName }: TextItem) => !unsized.has(fontName)
  return items.map((item, index) => {
    if (isSized(item) || isBlank(item)) return item
    const near = items.slice(Math.max(0, index - BESIDE), index + BESIDE + 1)
    const isOnLine = (other: TextItem) => Math.abs(bottomOf(other) - bottomOf(item)) < other.height * 0.05
    const text = near.find((other) => isSized(other) && !isBlank(other) && isOnLine(other))
    return text ? { ...item, height: text.height } : item
  })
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
