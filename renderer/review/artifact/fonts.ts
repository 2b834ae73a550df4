// A frame can't load the page's fonts. On a system without a Chinese one, the slices that it needs are put into it.

import { dataAddress } from "./content.ts"

const FAMILY = "Noto Sans SC Variable"

let isNeeded: boolean | undefined

export async function embedChineseFont(root: Element) {
  // Without a font, every character is the same box.
  isNeeded ??= glyph("中") === glyph("文")
  if (!isNeeded) return
  const codes = Array.from(new Set(root.textContent), (character) => character.codePointAt(0) ?? 0)
  const chinese = codes.filter((code) => code >= 0x2e80)
  const slices = Array.from(document.styleSheets, fontFaces)
    .flat()
    .filter(
      ({ style }) => style.fontFamily.includes(FAMILY) && covers(style.getPropertyValue("unicode-range"), chinese)
    )
  if (slices.length === 0) return

  for (const { style } of root.querySelectorAll<HTMLElement>('[style*="font-family"]'))
    style.fontFamily += `, ${FAMILY}`
  for (const sheet of root.querySelectorAll("style")) {
    sheet.textContent = sheet.textContent.replace(/@font-face[^}]*|font-family\s*:[^;}!]+/g, (found) =>
      found.startsWith("@") ? found : `${found}, ${FAMILY}`
    )
  }
  const sheet = root.ownerDocument.createElement("style")
  sheet.textContent = `:where(html){font-family:serif,${FAMILY}}${(await Promise.all(slices.map(inline))).join("")}`
  root.querySelector("head")?.append(sheet)
}

function glyph(character: string) {
  const context = new OffscreenCanvas(12, 12).getContext("2d")
  context?.fillText(character, 0, 10)
  return context?.getImageData(0, 0, 12, 12).data.join()
}

function fontFaces({ cssRules }: CSSStyleSheet | CSSGroupingRule): CSSFontFaceRule[] {
  return Array.from(cssRules).flatMap((rule) => {
    if (rule instanceof CSSFontFaceRule) return [rule]
    return rule instanceof CSSLayerBlockRule ? fontFaces(rule) : []
  })
}

const covers = (ranges: string, codes: number[]) =>
  [...ranges.matchAll(/U\+(\w+)(?:-(\w+))?/gi)].some(([, from = "", to = from]) => {
    const [first, last] = [Number.parseInt(from, 16), Number.parseInt(to, 16)]
    return codes.some((code) => first <= code && code <= last)
  })

async function inline({ cssText, parentStyleSheet }: CSSFontFaceRule) {
  const address = /url\("([^"]+)"\)/.exec(cssText)?.[1] ?? ""
  const response = await fetch(new URL(address, parentStyleSheet?.href ?? location.href))
  return cssText.replace(address, await dataAddress(await response.blob(), "font/woff2"))
}
