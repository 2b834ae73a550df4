/*
 * Measures the contrast of each catalogue theme in both modes, and compares the default theme with
 * the style sheet written from it. The rule that the app would apply is put into the page, the
 * browser resolves its tokens, and a canvas turns them into bytes for `contrastRatio`.
 */
import { expect, onTestFinished, test } from "vitest"
import { defaultTheme } from "#renderer/kit/theme/catalogue/default.ts"
import { isKnownTheme, themeIDs } from "#renderer/kit/theme/catalogue/ids.ts"
import { paletteTheme } from "#renderer/kit/theme/catalogue/palettes.ts"
import { contrastRatio } from "#renderer/kit/theme/oklch.ts"
import { themeRule } from "#renderer/kit/theme/page-theme.ts"

/**
 * "mq-2" has no recipe, so `paletteTheme` doesn't accept it. A theme added to the names is tested
 * here without further changes.
 */
const themes = themeIDs.filter(isKnownTheme).map((id) => (id === "mq-2" ? defaultTheme : paletteTheme(id)))

const sheets = ["base", "layer-01", "button-neutral"].map((name) => `v2-background-bg-${name}`)
const surfaces = [...sheets, "v2-background-bg-deep", "v2-background-bg-layer-02"]
const states = ["info", "success", "warning", "danger"].map((name) => `v2-state-fg-${name}`)
const kinds = ["kind-word", "kind-sheet", "kind-deck", "kind-latex", "code-math"].map((name) => `qv-${name}`)
/**
 * In each row, every ink must reach the minimum on every ground.
 */
const needs: [minimum: number, inks: string[], grounds: string[]][] = [
  [7, ["v2-text-text-base"], [...surfaces, "v2-state-bg-danger", "v2-state-bg-warning", "qv-accent-wash"]],
  [4.5, ["v2-text-text-muted", "v2-text-text-faint", "v2-text-text-accent", ...states], surfaces],
  [4.5, ["text-diff-add-base", "text-diff-delete-base", ...kinds], sheets],
  [4.5, ["v2-text-text-accent"], ["qv-accent-wash"]],
  [4.5, ["v2-state-fg-danger"], ["v2-state-bg-danger"]],
  [4.5, ["v2-state-fg-warning"], ["v2-state-bg-warning"]],
  [4.5, ["v2-text-text-contrast"], ["accent", "danger", "contrast"].map((name) => `v2-background-bg-${name}`)],
  [4.5, ["text-stronger"], ["background-stronger", "v2-background-bg-base"]],
  [3, ["v2-icon-icon-base", "v2-icon-icon-muted", "v2-icon-icon-accent", "v2-border-border-focus"], surfaces]
]

test.for(themes)("the theme $id has enough contrast in light and dark", (theme) => {
  const faults = (["light", "dark"] as const).flatMap((mode) => {
    const color = paint(themeRule(`#${mode}`, theme, mode), mode)
    return needs.flatMap(([minimum, inks, grounds]) =>
      inks
        .flatMap((ink) => grounds.map((ground) => ({ ink, ground, ratio: contrastRatio(color(ink), color(ground)) })))
        .filter(({ ratio }) => ratio < minimum)
        .map(({ ink, ground, ratio }) => `${mode}: ${ink} on ${ground} has ${ratio.toFixed(2)}`)
    )
  })
  // Comparing the whole list shows all faults of a theme at once, not just the first.
  expect(faults).toEqual([])
})

test("the style sheet matches the default theme", async () => {
  const sheet = [
    "/* Written from catalogue/default.ts, so that a page has its colours before any script has run. */",
    themeRule(":root", defaultTheme, "light"),
    themeRule(':root[data-color-scheme="dark"]', defaultTheme, "dark")
  ]
  // The snapshot is the style sheet itself, so a change to the default theme fails here until the
  // snapshot is updated.
  await expect(`${sheet.join("\n")}\n`).toMatchFileSnapshot("../default.css")
})

/** Returns a function for a token's colour as the browser resolves it, including references and mixtures. */
function paint(rule: string, id: string) {
  // The style element has the ID that its own rule selects, so the tokens can be read from the
  // element itself.
  const probe = Object.assign(document.createElement("style"), { id, textContent: rule })
  document.body.append(probe)
  onTestFinished(() => probe.remove())
  const style = getComputedStyle(probe)
  return (token: string) => {
    canvas.reset()
    // A canvas ignores a colour that it can't parse. A missing token therefore stays transparent
    // and throws below, instead of counting as the black that `reset` leaves.
    canvas.fillStyle = "transparent"
    canvas.fillStyle = style.getPropertyValue(`--${token}`)
    canvas.fillRect(0, 0, 1, 1)
    const { data } = canvas.getImageData(0, 0, 1, 1)
    if (data[3] !== 255) throw new Error(`${token} is no solid colour`)
    // Gives eight digits, such as "ff8800ff", of which `contrastRatio` reads the first six.
    return Array.from(data, (byte) => byte.toString(16).padStart(2, "0")).join("")
  }
}

const canvas = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!
