/*
 * Turns the bytes of a presentation into one markup string with a section for each slide, and
 * hands back the styles and page width with it. The package is unpacked under a size limit, its
 * parts give the proportions of the slides, and the slide parts are rewritten before the converter
 * sees them, so that formulas reach it as pictures.
 */
import { pptxToHtml } from "@jvmr/pptx-to-html"
import { rewriteParts, unpackOfficeFile } from "./package.ts"
import styles from "./pages.css?raw"

const MAX_XML_BYTES = 24 * 1024 * 1024
const SLIDE_WIDTH = 960

export async function renderSlides(bytes: Uint8Array<ArrayBuffer>) {
  const parts = await unpackOfficeFile(bytes, MAX_XML_BYTES)
  const presentation = parts.get("ppt/presentation.xml")
  if (!presentation) throw new Error("document")
  const size = new DOMParser().parseFromString(await presentation.text(), "application/xml").querySelector("sldSz")
  // Without a size element this is NaN, so 9 / 16 applies and the height is 540. With cx 9144000
  // and cy 6858000 it is 0.75 and the height 720.
  const ratio = Number(size?.getAttribute("cy")) / Number(size?.getAttribute("cx")) || 9 / 16
  const height = Math.round(SLIDE_WIDTH * ratio)
  const file = await rewriteParts(bytes, parts, /^ppt\/slides\/[^/]+\.xml$/, withPicturedFormulas)
  const slides = await pptxToHtml(file, { width: SLIDE_WIDTH, height, scaleToFit: true, letterbox: false })
  if (slides.length === 0) throw new Error("document")
  return { markup: slides.map((slide) => `<section>${slide}</section>`).join(""), styles, pageWidth: SLIDE_WIDTH }
}

/** The library leaves formulas out. PowerPoint keeps a picture of every text box that holds one. */
const withPicturedFormulas = (xml: string) =>
  xml.replace(/<mc:AlternateContent\b[^]*?<\/mc:AlternateContent>/g, (both) => {
    const [, place, picture] =
      /<mc:Fallback[^]*?(<a:xfrm[^]*?<\/a:xfrm>)[^]*?(<a:blip\s[^]*?)<\/a:blipFill>/.exec(both) ?? []
    // A block without a formula, or whose fallback lacks a position or a picture, stays as it was.
    if (!/<a14:m[\s>]/.test(both) || !place || !picture) return both
    return `<p:pic><p:blipFill>${picture}</p:blipFill><p:spPr>${place}</p:spPr></p:pic>`
  })
