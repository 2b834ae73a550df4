// Draws the requested pages and releases the others. An outdated picture stays until the new one is finished.

import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist"
import { createEffect, createSignal, on, onCleanup } from "solid-js"
import { logFailure } from "#renderer/platform/log-failure.ts"

const DRAWN_AT_ONCE = 2
/** While the user zooms or drags the panel wider, the old pictures are stretched. */
const REDRAW_DELAY_MS = 120

interface Subject {
  /** Undefined for the still picture of a closed file. */
  pdf?: PDFDocumentProxy
  width: number
}

interface Picture extends Subject {
  /** Undefined if the page could not be drawn. */
  element?: HTMLElement
  page?: PDFPageProxy
}

export function createPictures(input: {
  pdf: () => PDFDocumentProxy | undefined
  /** Sorted by urgency, the most urgent first. */
  pages: () => readonly number[]
  width: () => number
  onPage: (page: PDFPageProxy) => void
}) {
  const [pictures, changed] = createSignal(new Map<number, Picture>(), { equals: false })
  const drawing = new Map<number, Subject & { attempt: AbortController }>()
  let resizing: ReturnType<typeof setTimeout> | undefined

  const isUpToDate = (subject: Subject | undefined) =>
    subject !== undefined && subject.pdf === input.pdf() && (subject.width === input.width() || resizing !== undefined)

  function update() {
    const pdf = input.pdf()
    const wanted = input.pages()
    for (const number of pictures().keys()) if (!wanted.includes(number)) replace(number, undefined)
    for (const [number, subject] of drawing) {
      if (wanted.includes(number) && isUpToDate(subject)) continue
      subject.attempt.abort()
      drawing.delete(number)
    }
    if (!pdf) return keepStills()
    const missing = wanted.filter((number) => !drawing.has(number) && !isUpToDate(pictures().get(number)))
    // The user waits for the first page, so it has the worker to itself.
    const isFirst = ![...pictures().values()].some((picture) => picture.pdf === pdf)
    const free = (isFirst ? 1 : DRAWN_AT_ONCE) - drawing.size
    for (const number of missing.slice(0, Math.max(0, free))) void draw(number, { pdf, width: input.width() })
  }

  function keepStills() {
    for (const [number, { element, width }] of pictures()) {
      if (!element) continue
      pictures().set(number, { element, width })
      void import("#renderer/review/pdf/draw.ts")
        .then(({ compressDrawing }) => compressDrawing(element))
        .catch(logFailure("compress a page of a PDF"))
    }
  }

  async function draw(number: number, subject: Required<Subject>) {
    const attempt = new AbortController()
    const picture: Picture = { ...subject }
    drawing.set(number, { ...subject, attempt })
    try {
      const [{ drawPage }, page] = await Promise.all([
        import("#renderer/review/pdf/draw.ts"),
        subject.pdf.getPage(number)
      ])
      attempt.signal.throwIfAborted()
      input.onPage((picture.page = page))
      picture.element = await drawPage(page, subject.width, attempt.signal)
    } catch (error) {
      if (!attempt.signal.aborted) console.warn(`Could not draw page ${number} of a PDF`, error)
    }
    if (attempt.signal.aborted) return release(picture)
    drawing.delete(number)
    replace(number, picture)
    update()
  }

  function replace(number: number, next: Picture | undefined) {
    const previous = pictures().get(number)
    if (next) pictures().set(number, next)
    else pictures().delete(number)
    changed(pictures())
    if (previous) release(previous, next)
  }

  function scheduleRedraw() {
    clearTimeout(resizing)
    resizing = setTimeout(() => {
      resizing = undefined
      update()
    }, REDRAW_DELAY_MS)
  }

  createEffect(on(input.width, scheduleRedraw, { defer: true }))
  createEffect(on([input.pdf, input.pages], update))
  onCleanup(() => {
    clearTimeout(resizing)
    for (const { attempt } of drawing.values()) attempt.abort()
    for (const picture of pictures().values()) release(picture)
  })

  return (number: number) => pictures().get(number)
}

/** Frees the pixels at once: if left to the garbage collector, they would pile up to gigabytes in a quick scroll. */
function release({ element, page }: Picture, successor?: Picture) {
  const canvas = element?.querySelector("canvas")
  if (canvas) canvas.width = 0
  if (page !== successor?.page) page?.cleanup()
}
