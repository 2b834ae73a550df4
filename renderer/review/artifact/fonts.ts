// A frame can't load the page's fonts. On a system without one of the usual Chinese ones, the slices that it needs are put
// into it: the only other one there may be a brush script that came with TeX.

import { dataAddress } from "./content.ts"

const FAMILY = "Noto Sans SC Variable"

const SYSTEM_FONTS = ["PingFangSC-Regular", "MicrosoftYaHeiUI", "MicrosoftYaHei", "NotoSansCJKsc-Regular"]

/**
 * Shared by all calls, so the system's fonts are probed once, even if none is found.
 */
let systemFont: Promise<unknown> | undefined

export async function embedChineseFont(root: Element) {
  // Succeeds with the first font that loads and rejects only if all are missing, which the next
  // line turns into undefined.
  systemFont ??= Promise.any(SYSTEM_FONTS.map((name) => new FontFace("probe", `local("${name}")`).load()))
  if (await systemFont.catch(() => undefined)) return
  const codes = Array.from(new Set(root.textContent), (character) => character.codePointAt(0) ?? 0)
  // The CJK blocks of Unicode begin here, so Latin text alone needs no slice.
  const chinese = codes.filter((code) => code >= 0x2e80)
  const slices = Array.from(document.styleSheets, fontFaces)
    .flat()
    .filter(
      ({ style }) => style.fontFamily.includes(FAMILY) && covers(style.getPropertyValue("unicode-range"), chinese)
    )
  if (slices.length === 0) return

  // Added at the end, the family serves only characters that the earlier fonts lack.
  for (const { style } of root.querySelectorAll<HTMLElement>('[style*="font-family"]'))
    style.fontFamily += `, ${FAMILY}`
  for (const sheet of root.querySelectorAll("style")) {
    sheet.textContent = sheet.textContent.replace(/@font-face[^}]*|font-family\s*:[^;}!]+/g, (found) =>
      found.startsWith("@") ? found : `${found}, ${FAMILY}`
    )
  }
  const sheet = root.ownerDocument.createElement("style")
  // :where has no specificity, so the document's own rule for html wins.
  sheet.textContent = `:where(html){font-family:serif,${FAMILY}}${(await Promise.all(slices.map(inline))).join("")}`
  root.querySelector("head")?.append(sheet)
}

function fontFaces({ cssRules }: CSSStyleSheet | CSSGroupingRule): CSSFontFaceRule[] {
  return Array.from(cssRules).flatMap((rule) => {
    if (rule instanceof CSSFontFaceRule) return [rule]
    return rule instanceof CSSLayerBlockRule ? fontFaces(rule) : []
  })
}

/**
 * A single code such as U+3002 is a range that ends where it starts.
 */
const covers = (ranges: string, codes: number[]) =>
  [...ranges.matchAll(/U\+(\w+)(?:-(\w+))?/gi)].some(([, from = "", to = from]) => {
    const [first, last] = [Number.parseInt(from, 16), Number.parseInt(to, 16)]
    return codes.some((code) => first <= code && code <= last)
  })

/**
 * The address is relative to the stylesheet, or to the page for an inline one, and neither base
 * holds inside the frame.
 */
async function inline({ cssText, parentStyleSheet }: CSSFontFaceRule) {
  const address = /url\("([^"]+)"\)/.exec(cssText)?.[1] ?? ""
  const response = await fetch(new URL(address, parentStyleSheet?.href ?? location.href))
  return cssText.replace(address, await dataAddress(await response.blob(), "font/woff2"))
}
