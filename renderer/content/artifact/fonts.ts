// A frame can't load the page's fonts. If the system has none of the usual Chinese ones, the slices of a web font that
// the text needs are embedded: the only other Chinese font there may be a brush script that came with TeX.

import { toDataURL } from "#renderer/content/artifact/artifact-content.ts"

const FAMILY = "Noto Sans SC Variable"

const SYSTEM_FONTS = ["PingFangSC-Regular", "MicrosoftYaHeiUI", "MicrosoftYaHei", "NotoSansCJKsc-Regular"]

let systemFont: Promise<unknown> | undefined

export async function embedChineseFont(root: Element) {
  systemFont ??= Promise.any(SYSTEM_FONTS.map((name) => new FontFace("probe", `local("${name}")`).load()))
  if (await systemFont.catch(() => undefined)) return
  const codes = Array.from(new Set(root.textContent), (character) => character.codePointAt(0) ?? 0)
  const chinese = codes.filter((code) => code >= 0x2e80)
  const slices = fontFaces(FAMILY).filter(({ style }) => covers(style.getPropertyValue("unicode-range"), chinese))
  if (slices.length === 0) return

  for (const { style } of root.querySelectorAll<HTMLElement>('[style*="font-family"]'))
    style.fontFamily += `, ${FAMILY}`
  for (const sheet of root.querySelectorAll("style")) {
    sheet.textContent = sheet.textContent.replace(/@font-face[^}]*|font-family\s*:[^;}!]+/g, (found) =>
      found.startsWith("@") ? found : `${found}, ${FAMILY}`
    )
  }
  const sheet = root.ownerDocument.createElement("style")
  sheet.textContent = `:where(html){font-family:serif,${FAMILY}}${(await Promise.all(slices.map(embedFont))).join("")}`
  root.querySelector("head")?.append(sheet)
}

/** Returns the styles that formulas have in an answer, with their fonts embedded. */
export async function formulaStyles() {
  await import("#renderer/content/markdown/render/formula.css")
  const rules = pageRules().filter((rule) => rule instanceof CSSStyleRule && rule.cssText.includes("katex"))
  const fonts = await Promise.all(fontFaces("KaTeX").map(embedFont))
  return [...fonts, ...rules.map(({ cssText }) => cssText)].join("")
}

const fontFaces = (family: string) =>
  pageRules()
    .filter((rule) => rule instanceof CSSFontFaceRule)
    .filter(({ style }) => style.fontFamily.includes(family))

const pageRules = () => Array.from(document.styleSheets, rulesOf).flat()

const rulesOf = ({ cssRules }: CSSStyleSheet | CSSGroupingRule): CSSRule[] =>
  Array.from(cssRules).flatMap((rule) => (rule instanceof CSSLayerBlockRule ? rulesOf(rule) : [rule]))

const covers = (ranges: string, codes: number[]) =>
  [...ranges.matchAll(/U\+(\w+)(?:-(\w+))?/gi)].some(([, from = "", to = from]) => {
    const first = Number.parseInt(from, 16)
    const last = Number.parseInt(to, 16)
    return codes.some((code) => first <= code && code <= last)
  })

async function embedFont({ cssText, parentStyleSheet }: CSSFontFaceRule) {
  const address = /url\("([^"]+)"\)/.exec(cssText)?.[1] ?? ""
  const response = await fetch(new URL(address, parentStyleSheet?.href ?? location.href))
  // The frame's policy forbids the older formats that follow in the rule, and the browser would log errors.
  const withoutOldFormats = cssText.replace(/, url\("[^"]+"\) format\("[^"]+"\)/g, "")
  return withoutOldFormats.replace(address, await toDataURL(await response.blob(), "font/woff2"))
}
