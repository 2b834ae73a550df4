import createPurifier from "dompurify"
import { failed } from "#renderer/platform/failed.ts"
import { artifactDocument } from "#renderer/review/artifact/document.ts"
import { embedChineseFont, formulaStyles } from "#renderer/review/artifact/fonts.ts"
import { embedPictures, type PictureSource } from "#renderer/review/artifact/pictures.ts"
import readingStyles from "./document.css?raw"

export interface FrameOptions {
  /** In place of those for reading. */
  styles?: string
  pictures?: PictureSource
}

const purifier = createPurifier()
purifier.setConfig({
  WHOLE_DOCUMENT: true,
  RETURN_DOM: true,
  // Plots, text boxes and formulas need these, and the frame's policy keeps them from loading anything.
  ADD_TAGS: ["use", "foreignObject", "semantics", "annotation"],
  HTML_INTEGRATION_POINTS: { foreignobject: true }
})

/**
 * A frame document of a file's markup. Sandbox and policy stop scripts and requests, but not a `link` that connects
 * ahead, a nested frame that holds one, or a click on a link: those are removed here.
 */
export async function inertDocument(markup: string, { styles, pictures }: FrameOptions = {}) {
  const root: unknown = purifier.sanitize(markup)
  if (!(root instanceof HTMLElement)) throw new Error("preview")
  for (const link of root.querySelectorAll("a, area")) {
    link.removeAttribute("href")
    link.removeAttribute("xlink:href")
  }
  if (pictures) await embedPictures(root, pictures)
  if (/\p{Script=Han}/u.test(root.textContent)) root.lang ||= chineseLanguage()
  await embedChineseFont(root).catch(failed("give a preview its Chinese font"))
  return artifactDocument(root.outerHTML, styles ?? (await stylesForReading(root)))
}

const stylesForReading = async (root: Element) =>
  root.querySelector(".katex") ? (await formulaStyles()) + readingStyles : readingStyles

/** For text that names no language: a system in English may show it in a Japanese font, or a brush script from TeX. */
function chineseLanguage() {
  const { lang } = document.documentElement
  return lang.startsWith("zh") ? lang : "zh-Hans"
}
