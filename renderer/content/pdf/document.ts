// Opens PDF files. Their scripts, forms and links stay inactive: only pictures and text are drawn.

import { getDocument, GlobalWorkerOptions, PDFWorker, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs"
// oxlint-disable-next-line import/default -- with "?worker&url" the default export is the address
import workerAddress from "#renderer/content/pdf/worker.ts?worker&url"
import { logFailure } from "#renderer/platform/log-failure.ts"

const MAX_PAGES = 10_000
/** A small file can keep the worker busy for hours. Others mostly open within a second. */
const MAX_OPENING_MS = 60_000
const MAX_CLOSING_MS = 2000

/** PDF.js repairs or ignores much that is odd in papers, and would log a warning for each case. */
const { ERRORS: verbosity } = VerbosityLevel

GlobalWorkerOptions.workerSrc = workerAddress

export type OpenPdf = Awaited<ReturnType<typeof openPdf>>

export type SharedPdfWorker = ReturnType<typeof acquirePdfWorker>

let sharedWorker: { worker: PDFWorker; holderCount: number } | undefined

/** Returns a worker that all its holders share. It takes as much memory as a paper, and ends with its last holder. */
export function acquirePdfWorker() {
  const current = (sharedWorker ??= { worker: new PDFWorker({ verbosity }), holderCount: 0 })
  const { worker } = current
  current.holderCount++
  return {
    worker,
    async release() {
      if (--current.holderCount > 0) return
      sharedWorker = undefined
      // Destroying a worker that is still starting would cause an unhandled rejection.
      await Promise.allSettled([worker.promise])
      worker.destroy()
    }
  }
}

/** Rejects with the message "password" or "size", or with another error. Starts a worker unless one is given. */
export async function openPdf(bytes: Uint8Array, sharedWorker?: PDFWorker) {
  const worker = sharedWorker ?? new PDFWorker({ verbosity })
  const task = getDocument({
    worker,
    verbosity,
    // Copied, as the buffer is transferred to the worker.
    data: bytes.slice(),
    // Without the character maps, Chinese text is missing if the file doesn't embed its font.
    cMapUrl: assetFolderURL("cmaps"),
    standardFontDataUrl: assetFolderURL("standard_fonts"),
    wasmUrl: assetFolderURL("wasm"),
    iccUrl: assetFolderURL("iccs")
  })
  async function close() {
    await Promise.race([task.destroy(), failAfter(MAX_CLOSING_MS)]).catch(logFailure("close a PDF"))
    if (!sharedWorker) worker.destroy()
  }
  async function open() {
    const pdf = await task.promise
    if (pdf.numPages > MAX_PAGES) throw new Error("size")
    await pdf.getPage(1)
    return pdf
  }
  try {
    const pdf = await Promise.race([open(), failAfter(MAX_OPENING_MS)])
    return { pdf, close, [Symbol.dispose]: () => void close() }
  } catch (error) {
    void close()
    throw error instanceof Error && error.name === "PasswordException" ? new Error("password") : error
  }
}

const failAfter = (ms: number) =>
  new Promise<never>((_, reject) => setTimeout(reject, ms, new Error("The worker of the PDF doesn't answer")))

const assetFolderURL = (folder: string) => new URL(`/pdf/${folder}/`, location.href).href
