// The pages of a PDF below each other. Only those near the visible part hold a picture.

import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist"
import { createEffect, createMemo, createSignal, Index, on, onCleanup, onMount, Show } from "solid-js"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { drawPage } from "./draw.ts"
import "./pages.css"

/**
 * In CSS pixels: at scale 1 a page grows with the panel up to here and no further.
 */
const WIDEST_FIT = 960
const A4_RATIO = Math.SQRT1_2
/** While the panel is dragged wider, the old picture is stretched. */
const REDRAW_DELAY_MS = 120

/** At `scale` 1 a page fits the width. */
export default function PdfPages(props: { pdf: PDFDocumentProxy; scale: number }) {
  const { size, observe } = createElementSize()
  // A panel 1200 wide at scale 1.5 gives floor(960 * 1.5) = 1440. A measured width of 0 keeps the
  // last width, so the pages and their pictures survive while the element has no size.
  const width = createMemo((last: number) => Math.floor(Math.min(size().width, WIDEST_FIT) * props.scale) || last, 0)
  /** Pages that have not been read yet are taken to be like the first. */
  const [usualRatio, setUsualRatio] = createSignal(A4_RATIO)
  return (
    <div ref={observe} data-component="pdf-pages" tabIndex={0}>
      <Index each={Array.from({ length: width() > 0 ? props.pdf.numPages : 0 })}>
        {(_, index) => (
          <Page
            pdf={props.pdf}
            number={index + 1}
            width={width()}
            usualRatio={usualRatio()}
            onRatio={(ratio) => index === 0 && setUsualRatio(ratio)}
          />
        )}
      </Index>
    </div>
  )
}

interface PageProps {
  pdf: PDFDocumentProxy
  number: number
  width: number
  usualRatio: number
  /**
   * Called by each page that has been read, though PdfPages heeds only the first.
   */
  onRatio: (ratio: number) => void
}

function Page(props: PageProps) {
  const { t } = useI18n()
  const [isNear, setNear] = createSignal(false)
  const [ratio, setRatio] = createSignal<number>()
  const [drawing, setDrawing] = createSignal<HTMLElement>()
  const [failed, setFailed] = createSignal(false)
  let element!: HTMLDivElement
  // Kept outside draw, so that follow can free its resources when the page moves away.
  let page: PDFPageProxy | undefined

  async function draw(signal: AbortSignal) {
    try {
      page = await props.pdf.getPage(props.number)
      const { width, height } = page.getViewport({ scale: 1 })
      // Set before the picture is drawn, so the box already has its final height while the reader
      // waits.
      props.onRatio(setRatio(width / height))
      const next = await drawPage(page, props.width, signal)
      // The abort may come after drawPage has finished its work. Without this check an outdated
      // picture could replace a newer one.
      signal.throwIfAborted()
      setDrawing(next)
      setFailed(false)
    } catch (error) {
      // An aborted attempt also ends here, but it is no failure: a newer one follows or the page
      // is no longer near.
      if (signal.aborted) return
      console.warn(`Could not draw page ${props.number} of a PDF`, error)
      setFailed(true)
    }
  }

  function follow() {
    if (!isNear()) {
      setDrawing(undefined)
      page?.cleanup()
      return
    }
    const attempt = new AbortController()
    // A page without a picture starts at once. One with a picture waits, and each new width
    // restarts the wait, since the cleanup below runs before the next follow.
    const timer = setTimeout(draw, drawing() ? REDRAW_DELAY_MS : 0, attempt.signal)
    onCleanup(() => {
      clearTimeout(timer)
      attempt.abort()
    })
  }

  // Only these three are tracked. The drawing() read inside follow is not, or each finished
  // picture would start another draw.
  createEffect(on([isNear, () => props.pdf, () => props.width], follow))
  onMount(() => {
    const options = { root: element.parentElement, rootMargin: "100% 0px" }
    // Several entries may arrive together, and the last one holds the current state. The margin
    // adds one height of the list above and below it.
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)?.isIntersecting ?? false), options)
    observer.observe(element)
    onCleanup(() => observer.disconnect())
  })

  return (
    <div
      ref={element}
      data-slot="page"
      role="group"
      aria-label={t("pdf.page", { number: props.number })}
      style={{ width: `${props.width}px`, "aspect-ratio": ratio() ?? props.usualRatio }}
    >
      <Show when={failed()} fallback={drawing()}>
        <p role="alert">{t("pdf.pageFailed")}</p>
      </Show>
    </div>
  )
}
