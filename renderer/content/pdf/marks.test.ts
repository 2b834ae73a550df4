/*
 * Checks how phrases are marked in a text layer built by hand: across pieces and lines, around
 * raised or lowered characters, at hyphens, and in large numbers. `layerOf` turns each inner array
 * into spans closed by a br, from which `markPhrases` puts the running text together.
 */
import { expect, test } from "vitest"
import { markPhrases } from "#renderer/content/pdf/marks.ts"

/** Like PDF.js: each piece of a line has an element. */
function layerOf(lines: readonly (readonly string[])[]) {
  const layer = document.createElement("div")
  for (const pieces of lines) {
    for (const piece of pieces) layer.appendChild(document.createElement("span")).textContent = piece
    layer.append(document.createElement("br"))
  }
  return layer
}

test("a phrase is marked also where it continues in the next piece or line", () => {
  const layer = layerOf([["研究热岛与热", "岛", "，热岛城"], ["市热岛"]])
  markPhrases(layer, ["热岛", "城市"])
  // A phrase that spans two pieces gets a mark in each, as a mark can't reach across spans.
  expect(layer.innerHTML.replaceAll("mark>", "b>")).toBe(
    "<span>研究<b>热岛</b>与<b>热</b></span><span><b>岛</b></span><span>，<b>热岛</b><b>城</b></span><br>" +
      "<span><b>市</b><b>热岛</b></span><br>"
  )
})

test("a phrase is marked also with an index in it, before a footnote mark, and across a hyphen at the end of a line or page", () => {
  const layer = layerOf([["CO", "2", " in gardens", "3", " and docu-"], ["ments of cit-"], ["12"]])
  for (const [index, height] of [10, 7, 10, 7, 10, 10, 10].entries())
    layer.querySelectorAll("span")[index]!.style.setProperty("--font-height", `${height}px`)
  // “cit-” is followed by a digit on the next line, so “cit” is searched as the start of “cities”.
  // “docu-” is followed by a small letter, so it isn't treated as cut off by the page.
  markPhrases(layer, ["CO2", "gardens and", "document", "cities"])
  expect(Array.from(layer.querySelectorAll("mark"), (mark) => mark.textContent)).toEqual([
    "CO",
    "2",
    "gardens",
    "3",
    " and",
    "docu-",
    "ments",
    "cit"
  ])
})

test("thousands of marks don't freeze the window", () => {
  const layer = layerOf(Array.from({ length: 3000 }, () => "heat and cooling of urban parks in cities".split(/(?= )/)))
  const start = performance.now()
  markPhrases(layer, ["heat", "cooling", "urban", "park", "cities"])
  expect(performance.now() - start).toBeLessThan(2000)
  // Five phrases in each of 3000 lines; “park” also matches within “parks”.
  expect(layer.querySelectorAll("mark")).toHaveLength(15_000)
})
