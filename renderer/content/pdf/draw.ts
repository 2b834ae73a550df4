import { type PDFPageProxy, TextLayer } from "pdfjs-dist/legacy/build/pdf.mjs"
import { markPhrases } from "#renderer/content/pdf/marks.ts"
import "./draw.css"

/** Larger pages are drawn less sharply, or a poster at 300 % would take a gigabyte. */
const MAX_CANVAS_PIXELS = 16_000_000
/** Narrower pages are drawn at twice their size: thin strokes would vanish, and with them the whole of a 一. */
const LEGIBLE_WIDTH = 600
/** The layout of ten thousand pieces of text at once, as on the pages of an index, would freeze the window for a second. */
const PIECES_AT_ONCE = 1000

/**
 * Returns the finished picture of a page, `width` CSS pixels wide, so that the previous one can stay until then. It
 * fills a positioned parent. The selectable text over it, with marks behind the phrases, is added later, as it would
 * delay the picture.
 */
export async function drawPage(
  page: PDFPageProxy,
  width: number,
  signal: AbortSignal,
  phrases: readonly string[] = []
) {
  signal.throwIfAborted()
  const viewport = page.getViewport({ scale: width / page.getViewport({ scale: 1 }).width })
  // Rounded as in the layout: a canvas that is stretched by a single pixel loses strokes halfway down the page.
  const height = Math.round(viewport.height)
  const wantedDensity = width < LEGIBLE_WIDTH ? 2 : devicePixelRatio
  const density = Math.min(wantedDensity, 2, Math.sqrt(MAX_CANVAS_PIXELS / (width * height)))
  const canvas = document.createElement("canvas")
  canvas.width = Math.floor(width * density)
  canvas.height = Math.floor(height * density)
  // PDF.js draws with the same context. Letters fitted to the pixel grid would lose thin strokes: an e becomes a c.
  const context = canvas.getContext("2d", { alpha: false, willReadFrequently: true })
  if (context) context.textRendering = "geometricPrecision"
  const container = document.createElement("div")

  const transform = [canvas.width / viewport.width, 0, 0, canvas.height / viewport.height, 0, 0]
  const renderTask = page.render({ canvas, viewport, transform })
  // The worker reads the text while the page is drawn.
  const textLayer = new TextLayer({ textContentSource: page.streamTextContent(), container, viewport })
  signal.addEventListener("abort", () => {
    renderTask.cancel()
    textLayer.cancel()
  })
  const logTextFailure = (error: unknown) =>
    signal.aborted || console.warn("Could not read the text of a PDF page", error)
  await renderTask.promise

  const drawing = document.createElement("div")
  drawing.dataset["component"] = "pdf-drawing"
  drawing.style.setProperty("--total-scale-factor", String(viewport.scale * viewport.userUnit))
  container.dataset["slot"] = "text"
  drawing.append(canvas)
  void textLayer
    .render()
    .then(() => markPhrases(container, phrases))
    .catch(logTextFailure)
    // While it is in the document, each piece of text that PDF.js measures would update the styles of all others.
    .then(() => addInParts(drawing, container))
  return drawing
}

/** Adds a part of the text in each frame. Each part has a layout of its own, which the following ones leave as it is. */
async function addInParts(drawing: HTMLElement, text: HTMLElement) {
  const pieces = [...text.childNodes]
  text.replaceChildren()
  drawing.append(text)
  while (pieces.length > 0) {
    const part = document.createElement("div")
    part.append(...pieces.splice(0, PIECES_AT_ONCE))
    text.append(part)
    await new Promise(requestAnimationFrame)
  }
}

/** Replaces the canvas with a compressed image, which looks the same and takes a tenth of the memory. */
export async function compressDrawing(drawing: HTMLElement) {
  const canvas = drawing.querySelector("canvas")
  if (!canvas) return
  const bytes = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))
  // The canvas was released meanwhile.
  if (!bytes) return
  const image = new Image()
  // With asynchronous decoding, the page would be blank for a moment when it is shown again.
  image.decoding = "sync"
  image.src = URL.createObjectURL(bytes)
  await image.decode().finally(() => URL.revokeObjectURL(image.src))
  canvas.replaceWith(image)
  canvas.width = 0
}
