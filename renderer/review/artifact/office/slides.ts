import { pptxToHtml } from "@jvmr/pptx-to-html"
import { unpackOfficeFile } from "./package.ts"
import styles from "./pages.css?raw"

const MAX_XML_BYTES = 24 * 1024 * 1024
const SLIDE_WIDTH = 960

export async function renderSlides(bytes: Uint8Array<ArrayBuffer>) {
  const presentation = (await unpackOfficeFile(bytes, MAX_XML_BYTES)).get("ppt/presentation.xml")
  if (!presentation) throw new Error("document")
  const size = new DOMParser().parseFromString(await presentation.text(), "application/xml").querySelector("sldSz")
  const ratio = Number(size?.getAttribute("cy")) / Number(size?.getAttribute("cx")) || 9 / 16
  const height = Math.round(SLIDE_WIDTH * ratio)
  const slides = await pptxToHtml(bytes.buffer, { width: SLIDE_WIDTH, height, scaleToFit: true, letterbox: false })
  if (slides.length === 0) throw new Error("document")
  return { markup: slides.map((slide) => `<section>${slide}</section>`).join(""), styles, pageWidth: SLIDE_WIDTH }
}
