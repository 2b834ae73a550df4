import { createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import type { PdfBox, PdfPoint } from "#common/latex/records.ts"
import { createPdfColumn } from "#renderer/content/pdf/column.ts"
import type { OpenPdf, SharedPdfWorker } from "#renderer/content/pdf/document.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"

/** In percent of the width at which a page fits the view. */
export const ZOOM = { min: 50, max: 400 }
const ZOOM_PER_WHEEL_PIXEL = 0.0025
const MIN_PAGE_WIDTH = 160
/** An open PDF takes about 20 MB, and users leave many projects open in the background. */
const UNLOAD_AFTER_MS = 60_000

/** A box to scroll to and highlight. */
interface PdfTarget extends PdfBox {
  /** Different for each request. */
  at: number
  /** The URL of the PDF in which the box was found. */
  url: string
}

/** Lets a control outside the view change the zoom. */
export interface PdfZoom {
  percent: () => number
  /** Keeps the centre of the view in place. */
  change: (percent: number) => void
}

export interface LatexPdfViewProps {
  /** Empty until there is a PDF. */
  url: string
  /** The compile job that created the PDF at `url`. */
  job?: string | undefined
  /** The page to scroll to. This happens once for each `revision`, so later compiles keep the user's position. */
  page?: number | undefined
  revision?: number | undefined
  target?: PdfTarget | undefined
  onReverseSearch?: ((point: PdfPoint, job: string | undefined) => void) | undefined
  registerZoom?: ((zoom: PdfZoom) => void) | undefined
  label?: string | undefined
  failedMessage?: string | undefined
}

export function createPdfView(props: LatexPdfViewProps) {
  const [isSuspended, setSuspended] = createSignal(false)
  const { shownPdf, hasFailed } = createShownPdf(props, isSuspended)
  const [percent, setPercent] = createSignal(100)
  const [mark, setMark] = createSignal<PdfTarget>()
  const column = createPdfColumn({
    pdf: () => shownPdf()?.pdf,
    pageWidth: (room) => (Math.max(MIN_PAGE_WIDTH, room) * percent()) / 100
  })

  createEffect(() => {
    if (column.isShown()) return void setSuspended(false)
    const timer = setTimeout(setSuspended, UNLOAD_AFTER_MS, true)
    onCleanup(() => clearTimeout(timer))
  })

  function zoomByWheel(event: WheelEvent) {
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    zoomAt(event, percent() * Math.exp(-event.deltaY * ZOOM_PER_WHEEL_PIXEL))
  }

  function zoomAt(point: Pick<MouseEvent, "clientX" | "clientY">, targetPercent: number) {
    column.keepInPlace(point, () => setPercent(Math.min(Math.max(targetPercent, ZOOM.min), ZOOM.max)))
  }

  function searchSource(point: PdfPoint | undefined) {
    if (!point || !props.onReverseSearch) return
    // The double click has selected a word.
    getSelection()?.removeAllRanges()
    props.onReverseSearch(point, shownPdf()?.job)
  }

  // If the PDF lacks this page, the request stays open: the compile that adds the page may still be running.
  const pageRequest = createMemo(() => `${props.page} ${props.revision}`)
  let handledRequest: string | undefined
  createEffect(() => {
    const { page } = props
    if (pageRequest() === handledRequest || page === undefined || !column.hasPage(page)) return
    handledRequest = pageRequest()
    untrack(() => column.showPage(page))
  })

  let revealedAt: number | undefined
  createEffect(() => {
    const target = props.target && { ...props.target }
    if (!target || target.at === revealedAt || target.url !== props.url || target.url !== shownPdf()?.url) return
    if (!column.isShown() || !column.hasPage(target.page)) return
    const attempt = new AbortController()
    onCleanup(() => attempt.abort())
    void untrack(() => reveal(target, attempt.signal))
  })

  async function reveal(target: PdfTarget, signal: AbortSignal) {
    await column.measurePage(target.page)
    if (signal.aborted) return
    revealedAt = target.at
    column.showPoint({ ...target, y: target.y - target.height })
    setMark(target)
  }

  /** Waits until the page is drawn. On a blank page, the mark would fade before the text appears. */
  const markOn = (page: number) => (mark()?.page === page && column.pictureOf(page) ? mark() : undefined)
  const clearMark = () => setMark(undefined)
  createEffect(on(shownPdf, clearMark))

  const isOpening = () => props.url !== "" && !column.hasPage(1) && !hasFailed()
  return { column, hasFailed, isOpening, markOn, clearMark, percent, zoomAt, zoomByWheel, searchSource }
}

/**
 * Opens the PDF at `url`. The previous one stays visible until the new one is open, or if opening it fails. While
 * `isSuspended`, the PDF is closed to free its memory.
 */
function createShownPdf(props: { url: string; job?: string | undefined }, isSuspended: () => boolean) {
  const [shownPdf, setShownPdf] = createSignal<OpenPdf & { url: string; job: string | undefined }>()
  const [hasFailed, setFailed] = createSignal(false)
  const freshness = createFreshness()
  /** Started before the first PDF, because starting a worker takes longer than opening a PDF. */
  let pdfWorker: SharedPdfWorker | undefined

  async function open(url: string, job: string | undefined) {
    const isCurrent = freshness.supersede()
    setFailed(false)
    const starting = import("#renderer/content/pdf/document.ts").then((reader) => {
      if (isCurrent()) pdfWorker ??= reader.acquirePdfWorker()
      return reader
    })
    try {
      const [reader, bytes] = await Promise.all([starting, url ? readBytes(url) : undefined])
      if (!isCurrent() || !bytes) return
      const opened = await reader.openPdf(bytes, pdfWorker?.worker)
      if (!isCurrent()) return opened[Symbol.dispose]()
      const previous = shownPdf()
      setShownPdf({ ...opened, url, job })
      previous?.[Symbol.dispose]()
    } catch (error) {
      if (!isCurrent()) return
      console.warn("Could not open the compiled PDF", error)
      setFailed(true)
    }
  }

  function close() {
    const opened = shownPdf()
    const worker = pdfWorker
    pdfWorker = undefined
    // The worker removes a document's fonts from the page, so it must run until the document is closed.
    void Promise.resolve(opened?.close()).then(() => worker?.release())
  }

  function unload() {
    freshness.invalidate()
    close()
    setShownPdf(undefined)
  }

  const url = createMemo(() => (isSuspended() ? undefined : props.url))
  createEffect(on(url, (url) => (url === undefined ? unload() : void open(url, props.job))))
  onCleanup(close)

  return { shownPdf, hasFailed }
}

const readBytes = async (url: string) => new Uint8Array(await (await fetch(url)).arrayBuffer())
