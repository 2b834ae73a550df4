import { type PDFPageProxy, TextLayer } from "pdfjs-dist"
import "./draw.css"

/** Beyond it a page is drawn less sharp, or a poster at 300 % would take a gigabyte. */
const MAX_CANVAS_PIXELS = 16_000_000

/**
 * The picture of a page, `width` CSS pixels wide, under its selectable text. It is finished before it is handed
 * over, so the previous one can stay until then; it stretches to fill a positioned parent.
 */
export async function drawPage(page: PDFPageProxy, width: number, signal: AbortSignal) {
  signal.throwIfAborted()
  const viewport = page.getViewport({ scale: width / page.getViewport({ scale: 1 }).width })
  const density = Math.min(devicePixelRatio, Math.sqrt(MAX_CANVAS_PIXELS / (viewport.width * viewport.height)))
  const canvas = document.createElement("canvas")
  canvas.width = Math.ceil(viewport.width * density)
  canvas.height = Math.ceil(viewport.height * density)
  const container = document.createElement("div")

  const picture = page.render({ canvas, viewport, transform: [density, 0, 0, density, 0, 0] })
  const text = new TextLayer({ textContentSource: page.streamTextContent(), container, viewport })
  signal.addEventListener("abort", () => {
    picture.cancel()
    text.cancel()
  })
  await Promise.all([picture.promise, text.render()])

  const drawing = document.createElement("div")
  drawing.dataset["component"] = "pdf-drawing"
  drawing.style.setProperty("--total-scale-factor", String(viewport.scale * viewport.userUnit))
  container.dataset["slot"] = "text"
  drawing.append(canvas, container)
  return drawing
}
