/*
 * Runs in a browser, since the page's computed style and a canvas decide here whether the built
 * font lists are valid CSS.
 */
import { expect, onTestFinished, test } from "vitest"
import { sansFontFamily, terminalFontFamily } from "#renderer/kit/style/fonts.ts"

// Quotes and backslashes are removed before a name is quoted, so the semicolon in the third case
// stays inside the string.
test.for([
  ["", /^"Inter Variable"/],
  [" 霞鹜文楷，Source Serif 4 ", /^"?霞鹜文楷"?, "Source Serif 4", "Inter Variable"/],
  ['Bad"; color: red\\', /^"Bad; color: red", "Inter Variable"/],
  ["serif", /^serif, "Inter Variable"/]
] as const)("the font setting %j keeps our fonts as fallbacks", ([stored, family]) => {
  const text = document.body.appendChild(document.createElement("p"))
  onTestFinished(() => text.remove())
  text.style.fontFamily = sansFontFamily(stored)
  expect(getComputedStyle(text).fontFamily).toMatch(family)
})

test("a canvas accepts the terminal's font", () => {
  const canvas = new OffscreenCanvas(1, 1).getContext("2d")!
  // A canvas ignores a font that it can't parse and keeps its old one, so an unresolved `var()`
  // would fail the next check.
  canvas.font = `13px ${terminalFontFamily("Sarasa Term")}`
  expect(canvas.font).toContain('"Sarasa Term", "JetBrains Mono Variable"')
})
