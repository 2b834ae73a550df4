// Turns the bytes of a file into what the pane draws. Each library is loaded when the first file needs it.

import type { PDFDocumentProxy } from "pdfjs-dist"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { isOleContainer, isRichText, isText, isWebArchive } from "#common/old-office/signature.ts"
import { artifactBytes, type ArtifactContent, artifactJSON } from "#renderer/content/artifact/artifact-content.ts"
import type { FrameOptions } from "#renderer/content/artifact/frame-document.ts"
import { type ArtifactKind, artifactMime } from "#renderer/content/artifact/kind.ts"
import type { PictureSource } from "#renderer/content/artifact/pictures.ts"
import type { Sheet } from "#renderer/content/artifact/sheet/sheet.ts"
import { renderMarkdown, tiffPreview } from "#renderer/content/artifact/worker/jobs.ts"

export type Preview = Partial<Disposable> &
  (
    | { type: "text"; text: string }
    /**
     * `hasOwnStyles`: the colors and fonts are the document's. `pageWidth`: the document has pages of that many pixels,
     * which are scaled to fit. `textOnly`: only the file's text is shown.
     */
    | { type: "frame"; html: string; hasOwnStyles: boolean; pageWidth?: number; textOnly?: true }
    | { type: "sheets"; sheets: Sheet[] }
    | { type: "image" | "audio" | "video"; url: string; pages?: number }
    | { type: "pdf"; pdf: PDFDocumentProxy }
  )

export interface PreviewRequest extends PictureSource {
  content: ArtifactContent
  /** Page of a TIFF file, from 0. */
  page: number
}

/** Rejects with the message "size", "legacy" or "password" if the user can be told the reason. */
export const preparePreview = async (kind: ArtifactKind, request: PreviewRequest) =>
  preparations[kind](artifactBytes(request.content), request)

type Preparation = (bytes: Uint8Array<ArrayBuffer>, request: PreviewRequest) => Promise<Preview>

/** Markup is parsed twice on the page's main thread: to sanitize it and to show it. */
const MAX_MARKUP_BYTES = 16 * 1024 * 1024

const prepareText: Preparation = async (bytes) => ({ type: "text", text: decodeAnyEncoding(bytes) })

const prepareArchive: Preparation = async (bytes, { path }) => {
  const { archivePreview } = await import("#renderer/content/artifact/archive/preview.ts")
  return prepareFrame(await archivePreview(bytes, path))
}

const prepareMedia =
  (type: "image" | "audio" | "video"): Preparation =>
  async (bytes, { path, content }) => ({
    type,
    ...createBlobURL(new Blob([bytes], { type: artifactMime(path, content.mimeType) }))
  })

const preparations: Record<ArtifactKind, Preparation> = {
  code: prepareText,
  text: prepareText,
  json: async (bytes, { path }) => ({ type: "text", text: await artifactJSON(decodeAnyEncoding(bytes), path) }),
  markdown: async (bytes, request) =>
    prepareFrame(await renderMarkdown(markupText(bytes), request.signal), { pictures: request }),
  // An HTML file has its own styles.
  html: async (bytes, request) => prepareFrame(markupText(bytes), { styles: "", pictures: request }),
  archive: prepareArchive,
  document: prepareArchive,
  image: prepareMedia("image"),
  audio: prepareMedia("audio"),
  video: prepareMedia("video"),
  async tiff(bytes, { page, signal }) {
    const { blob, pages } = await tiffPreview({ bytes, page }, signal)
    return { type: "image", pages, ...createBlobURL(blob) }
  },
  async word(bytes, request) {
    // Systems of universities export web pages as .doc files, which Word opens too.
    if (isText(bytes) && !isRichText(bytes)) return prepareWebPage(bytes, request)
    if (isOleContainer(bytes) || isText(bytes)) {
      const { renderOldDocument } = await import("#renderer/content/artifact/office/old.ts")
      return prepareTextFrame(await renderOldDocument(bytes, request.signal))
    }
    const { renderWord } = await import("#renderer/content/artifact/office/word.ts")
    return preparePagedFrame(await renderWord(bytes, request.signal))
  },
  async presentation(bytes, { signal }) {
    if (isOleContainer(bytes)) {
      const { renderOldSlides } = await import("#renderer/content/artifact/office/old.ts")
      return prepareTextFrame(await renderOldSlides(bytes, signal))
    }
    const { renderSlides } = await import("#renderer/content/artifact/office/slides.ts")
    return preparePagedFrame(await renderSlides(bytes))
  },
  async spreadsheet(bytes, { path, signal }) {
    const { readSheets } = await import("#renderer/content/artifact/sheet/read.ts")
    return { type: "sheets", sheets: await readSheets(bytes, path, signal) }
  },
  async pdf(bytes) {
    const { openPdf } = await import("#renderer/content/pdf/document.ts")
    return { type: "pdf", ...(await openPdf(bytes)) }
  }
}

async function prepareFrame(markup: string, options?: FrameOptions) {
  const { createFrameDocument } = await import("#renderer/content/artifact/frame-document.ts")
  const html = await createFrameDocument(markup, options)
  return { type: "frame", html, hasOwnStyles: options?.styles !== undefined } as const
}

const prepareTextFrame = async (markup: string) => ({ ...(await prepareFrame(markup)), textOnly: true }) as const

async function prepareWebPage(bytes: Uint8Array<ArrayBuffer>, request: PreviewRequest) {
  const { pageInArchive } = await import("#common/document/web-page.ts")
  const page = isWebArchive(bytes) ? pageInArchive(bytes) : bytes
  const isPage = /^\s*</.test(decodeAnyEncoding(page.subarray(0, 512)))
  return isPage ? preparations.html(page, request) : prepareText(page, request)
}

const preparePagedFrame = async ({
  markup,
  styles,
  pageWidth
}: {
  markup: string
  styles: string
  pageWidth: number
}) => ({
  ...(await prepareFrame(markup, { styles })),
  pageWidth
})

function markupText(bytes: Uint8Array) {
  if (bytes.length > MAX_MARKUP_BYTES) throw new Error("size")
  return decodeAnyEncoding(bytes)
}

function createBlobURL(blob: Blob) {
  const url = URL.createObjectURL(blob)
  return { url, [Symbol.dispose]: () => URL.revokeObjectURL(url) }
}
