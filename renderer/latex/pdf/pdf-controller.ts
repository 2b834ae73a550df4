import { createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import type { PdfBox, PdfPoint } from "#common/latex/records.ts"
import { createShownPdf } from "#renderer/latex/pdf/document.ts"
import { createPdfColumn } from "#renderer/review/pdf/column.ts"

/** In percent of the width that a page would just fit. */
export const ZOOM = { least: 50, most: 400 }
const ZOOM_PER_WHEEL_PIXEL = 0.0025
const NARROWEST_PAGE = 160
/** An open PDF takes some 20 MB, and a day leaves many projects open that nobody looks at. */
const REST_AFTER_MS = 60_000

/** A box to bring into view and highlight. */
interface PdfTarget extends PdfBox {
  /** New for every request. */
  at: number
  /** The PDF in which the box was found. */
  url: string
}

/** For the control that stands outside the view. */
export interface PdfZoom {
  percent: () => number
  /** What is in the middle of the view stays there. */
  change: (percent: number) => void
}

export interface LatexPdfViewProps {
  /** Empty while there is no PDF yet. */
  url: string
  /** The compile job that made the PDF at `url`. */
  job?: string | undefined
  /** Is brought into view once for each `revision`, so that later compiles leave the reader where she is. */
  page?: number | undefined
  revision?: number | undefined
  target?: PdfTarget | undefined
  onReverseSearch?: ((point: PdfPoint, job: string | undefined) => void) | undefined
  registerZoom?: ((zoom: PdfZoom) => void) | undefined
  label?: string | undefined
  failedMessage?: string | undefined
}

export function createPdfView(props: LatexPdfViewProps) {
  const [isResting, setResting] = createSignal(false)
  const { shown, hasFailed } = createShownPdf(props, isResting)
  const [percent, setPercent] = createSignal(100)
  const [mark, setMark] = createSignal<PdfTarget>()
  const column = createPdfColumn({
    pdf: () => shown()?.pdf,
    pageWidth: (room) => (Math.max(NARROWEST_PAGE, room) * percent()) / 100
  })

  createEffect(() => {
    if (column.isShown()) return void setResting(false)
    const timer = setTimeout(setResting, REST_AFTER_MS, true)
    onCleanup(() => clearTimeout(timer))
  })

  function zoomByWheel(event: WheelEvent) {
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    zoomAt(event, percent() * Math.exp(-event.deltaY * ZOOM_PER_WHEEL_PIXEL))
  }

  function zoomAt(point: Pick<MouseEvent, "clientX" | "clientY">, wanted: number) {
    column.keepInPlace(point, () => setPercent(Math.min(Math.max(wanted, ZOOM.least), ZOOM.most)))
  }

  function searchSource(point: PdfPoint | undefined) {
    if (!point || !props.onReverseSearch) return
    // A double click has selected a word.
    getSelection()?.removeAllRanges()
    props.onReverseSearch(point, shown()?.job)
  }

  // A page that this PDF does not have yet is waited for: the compile that adds it may still be running.
  const pageRequest = createMemo(() => `${props.page} ${props.revision}`)
  let servedRequest: string | undefined
  createEffect(() => {
    const { page } = props
    if (pageRequest() === servedRequest || page === undefined || !column.has(page)) return
    servedRequest = pageRequest()
    untrack(() => column.showPage(page))
  })

  let revealedAt: number | undefined
  createEffect(() => {
    const target = props.target && { ...props.target }
    if (!target || target.at === revealedAt || target.url !== props.url || target.url !== shown()?.url) return
    if (!column.isShown() || !column.has(target.page)) return
    const attempt = new AbortController()
    onCleanup(() => attempt.abort())
    void untrack(() => reveal(target, attempt.signal))
  })

  async function reveal(target: PdfTarget, signal: AbortSignal) {
    await column.measure(target.page)
    if (signal.aborted) return
    revealedAt = target.at
    column.showPoint({ ...target, y: target.y - target.height })
    setMark(target)
  }

  /** Nothing until the page is drawn: on a blank one the mark would fade before there is any text under it. */
  const markOn = (page: number) => (mark()?.page === page && column.pictureOf(page) ? mark() : undefined)
  const clearMark = () => setMark(undefined)
  createEffect(on(shown, clearMark))

  const isOpening = () => props.url !== "" && !column.has(1) && !hasFailed()
  return { column, hasFailed, isOpening, markOn, clearMark, percent, zoomAt, zoomByWheel, searchSource }
}
