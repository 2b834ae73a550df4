// Lays out a PDF's pages below each other in a scroller. The text in view stays there when the width or file changes.

import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist"
import { batch, createComputed, createEffect, createMemo, createSignal, on } from "solid-js"
import type { PdfPoint } from "#common/latex/records.ts"
import { layOutPages, PAGE_GAP, type PageSize } from "#renderer/content/pdf/layout.ts"
import { createPictures } from "#renderer/content/pdf/pictures.ts"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

const A4: PageSize = { width: 595.28, height: 841.89 }
/** Ten canvases in all, with the two that are being drawn and the one on which PDF.js measures text. */
const MAX_PICTURES = 7
/** Half the height of a line of text, in pixels. */
const HALF_LINE = 5

type Pointer = Pick<MouseEvent, "clientX" | "clientY">

export type PdfColumn = ReturnType<typeof createPdfColumn>

export function createPdfColumn(input: {
  /** Undefined once the file is closed. The pages then keep their places, and those in view a still picture. */
  pdf: () => PDFDocumentProxy | undefined
  /** Returns the width of a page. `availableWidth` is the width at which it just fits. */
  pageWidth: (availableWidth: number) => number
  /** Marked in the text of the pages. */
  phrases?: () => readonly string[]
}) {
  let scroller!: HTMLElement
  let sheet!: HTMLElement
  const pdf = createMemo(input.pdf)
  const { size, observe } = createElementSize()
  const isShown = createMemo(() => size().width > 0)
  /** A hidden scroller keeps its last size, and so its pictures. */
  const viewSize = createMemo<PageSize>((last) => (isShown() ? size() : last), { width: 0, height: 0 })
  const width = createMemo(() => Math.floor(input.pageWidth(Math.max(0, viewSize().width - 2 * PAGE_GAP))))

  // Pages are measured when needed. Until then, a page has its size in the last file, or that of page 1.
  const [measuredSizes, setMeasuredSizes] = createSignal<ReadonlyMap<number, PageSize>>(new Map())
  const sizeOf = (page: number) => measuredSizes().get(page) ?? measuredSizes().get(1) ?? A4
  const count = createMemo<number>((last) => pdf()?.numPages ?? last, 0)
  const layout = createMemo(() =>
    layOutPages(
      Array.from({ length: count() }, (_, index) => sizeOf(index + 1)),
      width()
    )
  )
  const scaleOf = (page: number) => width() / sizeOf(page).width

  /** The place at the scroller's upper edge. The scroll offset is derived from it, not the other way round. */
  const [place, setPlace] = createSignal(1)
  const top = createMemo(() => Math.max(0, Math.min(layout().yOf(place()), layout().height - viewSize().height)))
  const nearPages = createMemo(
    () => (viewSize().width > 0 ? layout().pagesNear(top(), viewSize().height, pdf() ? MAX_PICTURES : 0) : []),
    [],
    { equals: (one, other) => one.join() === other.join() }
  )
  const pictureOf = createPictures({ pdf, pages: nearPages, width, phrases: input.phrases, onPage: storePageSize })

  function storePageSize(page: PDFPageProxy) {
    const { width, height } = page.getViewport({ scale: 1 })
    const known = sizeOf(page.pageNumber)
    if (known.width === width && known.height === height) return
    setMeasuredSizes((sizes) => new Map(sizes).set(page.pageNumber, { width, height }))
  }

  async function measurePage(number: number) {
    const file = pdf()
    const page = await file?.getPage(number).catch(logFailure(`measure page ${number} of a PDF`))
    if (page && file === pdf()) storePageSize(page)
  }

  /** Scrolls a point to a third of the way down, where the eye rests. */
  function showPoint({ page, x, y }: PdfPoint) {
    setPlace(layout().placeAt(layout().topOf(page) + y * scaleOf(page) - viewSize().height / 3))
    const left = x * scaleOf(page)
    if (left < scroller.scrollLeft || left > scroller.scrollLeft + viewSize().width)
      scroller.scrollLeft = left - PAGE_GAP
  }

  /** Returns undefined beside and between the pages. */
  function pointAt({ clientX, clientY }: Pointer): PdfPoint | undefined {
    const frame = sheet.getBoundingClientRect()
    const page = layout().pageAt(clientY - frame.top)
    const x = clientX - frame.left - PAGE_GAP
    const y = clientY - frame.top - layout().topOf(page)
    if (x < 0 || x > width() || y < 0 || y > layout().heightOf(page)) return undefined
    return { page, x: x / scaleOf(page), y: y / scaleOf(page) }
  }

  /** The inverse of `showPoint`. On an empty part of a page, it returns the end of the text above. */
  function pointInView() {
    const { left, top, width, height } = scroller.getBoundingClientRect()
    const middle = { clientX: left + width / 2, clientY: top + height / 3 + HALF_LINE }
    const textSpans = pictureOf(pointAt(middle)?.page ?? 0)?.element?.querySelectorAll('[data-slot="text"] span') ?? []
    const boxesAbove = Array.from(textSpans, (text) => text.getBoundingClientRect()).filter(
      (box) => box.top <= middle.clientY
    )
    const textEnd = boxesAbove.length > 0 ? Math.max(...boxesAbove.map(({ bottom }) => bottom)) : Infinity
    return pointAt({ ...middle, clientY: Math.min(middle.clientY, textEnd) })
  }

  /** Keeps the point under the pointer in place while `resize` changes the width of the pages. */
  function keepInPlace({ clientX, clientY }: Pointer, resize: () => void) {
    const boxBefore = sheet.getBoundingClientRect()
    const pointedPlace = layout().placeAt(clientY - boxBefore.top)
    const distanceFromTop = clientY - scroller.getBoundingClientRect().top
    batch(() => {
      resize()
      setPlace(layout().placeAt(layout().yOf(pointedPlace) - distanceFromTop))
    })
    const boxAfter = sheet.getBoundingClientRect()
    scroller.scrollLeft += boxAfter.left + ((clientX - boxBefore.left) / boxBefore.width) * boxAfter.width - clientX
  }

  function followScroll() {
    // A hidden element reports 0, and one that has just reappeared reports its old offset.
    if (isShown() && scroller.clientWidth > 0) setPlace(layout().placeAt(scroller.scrollTop))
  }

  createComputed(on(pdf, () => void measurePage(1)))
  createEffect(() => {
    // Setting the same offset again would interrupt a smooth scroll.
    const wantedTop = layout().yOf(place())
    if (isShown() && Math.abs(scroller.scrollTop - wantedTop) >= 1) scroller.scrollTop = wantedTop
  })

  return {
    layout,
    nearPages,
    pictureOf,
    scaleOf,
    isShown,
    hasPage: (page: number) => Number.isInteger(page) && page >= 1 && page <= count(),
    measurePage,
    showPage: (page: number) => void setPlace(page),
    showPoint,
    pointAt,
    pointInView,
    keepInPlace,
    followScroll,
    attachScroller: (element: HTMLElement) => observe((scroller = element)),
    attachSheet: (element: HTMLElement) => void (sheet = element)
  }
}
