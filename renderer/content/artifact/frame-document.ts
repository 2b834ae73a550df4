import createPurifier from "dompurify"
import { embedChineseFont, formulaStyles } from "#renderer/content/artifact/fonts.ts"
import { embedPictures, type PictureSource } from "#renderer/content/artifact/pictures.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import scrollBar from "#renderer/kit/scroll/bar.css?raw"
import readingStyles from "./document.css?raw"

export interface FrameOptions {
  /** Replaces the styles for reading. */
  styles?: string
  pictures?: PictureSource
}

const purifier = createPurifier()
purifier.setConfig({
  WHOLE_DOCUMENT: true,
  RETURN_DOM: true,
  // Plots, text boxes and formulas need these tags. The frame's policy keeps them from loading anything.
  ADD_TAGS: ["use", "foreignObject", "semantics", "annotation"],
  HTML_INTEGRATION_POINTS: { foreignobject: true }
})

/**
 * Returns a frame document of a file's markup. Sandbox and policy stop scripts and requests, but not a `link` that
 * preconnects, a nested frame that holds one, or a click on a link, so those are removed here.
 */
export async function createFrameDocument(markup: string, { styles, pictures }: FrameOptions = {}) {
  const root: unknown = purifier.sanitize(markup)
  if (!(root instanceof HTMLElement)) throw new Error("preview")
  for (const link of root.querySelectorAll("a, area")) {
    link.removeAttribute("href")
    link.removeAttribute("xlink:href")
  }
  if (pictures) await embedPictures(root, pictures)
  if (/\p{Script=Han}/u.test(root.textContent)) root.lang ||= chineseLanguage()
  await embedChineseFont(root).catch(logFailure("give a preview its Chinese font"))
  return artifactDocument(root.outerHTML, styles ?? (await stylesForReading(root)))
}

const stylesForReading = async (root: Element) =>
  root.querySelector(".katex") ? (await formulaStyles()) + readingStyles : readingStyles

/** For text that names no language: a system in English may show it in a Japanese font or TeX's brush script. */
function chineseLanguage() {
  const { lang } = document.documentElement
  return lang.startsWith("zh") ? lang : "zh-Hans"
}

const policy =
  "default-src 'none'; img-src data: blob:; style-src 'unsafe-inline'; font-src data:; base-uri 'none'; form-action 'none'"

/** Frames the page when the keyboard focus is in it. Outside of it, CSS can't tell a key from a click. */
const focusFrame = `html:focus-visible { outline: none }
html:focus-visible::after { content: ""; position: fixed; inset: 0; z-index: 1; border: 1px solid #24599e; pointer-events: none }`

/** Wraps the fragment in a page for a sandboxed frame, which runs no scripts and loads nothing. */
const artifactDocument = (fragment: string, styles: string) =>
  `<!doctype html><html tabindex="0"><head><meta charset="utf-8">` +
  `<meta name="viewport" content="width=device-width, initial-scale=1">` +
  `<meta http-equiv="Content-Security-Policy" content="${policy}">` +
  `<style>${scrollBar}${styles}${focusFrame}</style></head><body>${fragment}</body></html>`
