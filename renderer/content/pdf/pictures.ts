// Draws the requested pages and releases the others. An outdated picture stays until the new one is finished.

import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist"
import { createEffect, createSignal, on, onCleanup } from "solid-js"
import { logFailure } from "#renderer/platform/log-failure.ts"

const MAX_PARALLEL_DRAWS = 2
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
  phrases: (() => readonly string[]) | undefined
  onPage: (page: PDFPageProxy) => void
}) {
  const [pictures, setPictures] = createSignal(new Map<number, Picture>(), { equals: false })
  const runningDraws = new Map<number, Subject & { attempt: AbortController }>()
  let redrawTimer: ReturnType<typeof setTimeout> | undefined

  const isUpToDate = (subject: Subject | undefined) =>
    subject !== undefined &&
    subject.pdf === input.pdf() &&
    (subject.width === input.width() || redrawTimer !== undefined)

  function update() {
    const pdf = input.pdf()
    const wantedPages = input.pages()
    for (const number of pictures().keys()) if (!wantedPages.includes(number)) replacePicture(number, undefined)
    for (const [number, subject] of runningDraws) {
      if (wantedPages.includes(number) && isUpToDate(subject)) continue
      subject.attempt.abort()
      runningDraws.delete(number)
    }
    if (!pdf) return keepStills()
    const missingPages = wantedPages.filter(
      (number) => !runningDraws.has(number) && !isUpToDate(pictures().get(number))
    )
    // The user waits for the first page, so it has the worker to itself.
    const isFirst = ![...pictures().values()].some((picture) => picture.pdf === pdf)
    const freeSlots = (isFirst ? 1 : MAX_PARALLEL_DRAWS) - runningDraws.size
    for (const number of missingPages.slice(0, Math.max(0, freeSlots))) void draw(number, { pdf, width: input.width() })
  }

  function keepStills() {
    for (const [number, { element, width }] of pictures()) {
      if (!element) continue
      pictures().set(number, { element, width })
      void import("#renderer/content/pdf/draw.ts")
        .then(({ compressDrawing }) => compressDrawing(element))
        .catch(logFailure("compress a page of a PDF"))
    }
  }

  async function draw(number: number, subject: Required<Subject>) {
    const attempt = new AbortController()
    const picture: Picture = { ...subject }
    runningDraws.set(number, { ...subject, attempt })
    try {
      const [{ drawPage }, page] = await Promise.all([
        import("#renderer/content/pdf/draw.ts"),
        subject.pdf.getPage(number)
      ])
      attempt.signal.throwIfAborted()
      input.onPage((picture.page = page))
      picture.element = await drawPage(page, subject.width, attempt.signal, input.phrases?.())
    } catch (error) {
      if (!attempt.signal.aborted) console.warn(`Could not draw page ${number} of a PDF`, error)
    }
    if (attempt.signal.aborted) return releasePicture(picture)
    runningDraws.delete(number)
    replacePicture(number, picture)
    update()
  }

  function replacePicture(number: number, next: Picture | undefined) {
    const previous = pictures().get(number)
    if (next) pictures().set(number, next)
    else pictures().delete(number)
    setPictures(pictures())
    if (previous) releasePicture(previous, next)
  }

  function scheduleRedraw() {
    clearTimeout(redrawTimer)
    redrawTimer = setTimeout(() => {
      redrawTimer = undefined
      update()
    }, REDRAW_DELAY_MS)
  }

  createEffect(on(input.width, scheduleRedraw, { defer: true }))
  createEffect(on([input.pdf, input.pages], update))
  onCleanup(() => {
    clearTimeout(redrawTimer)
    for (const { attempt } of runningDraws.values()) attempt.abort()
    for (const picture of pictures().values()) releasePicture(picture)
  })

  return (number: number) => pictures().get(number)
}

/** Frees the pixels at once: if left to the garbage collector, they would pile up to gigabytes in a quick scroll. */
function releasePicture({ element, page }: Picture, successor?: Picture) {
  const canvas = element?.querySelector("canvas")
  if (canvas) canvas.width = 0
  if (page !== successor?.page) page?.cleanup()
}
