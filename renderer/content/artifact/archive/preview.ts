import { extensionOf } from "#common/file-name/file-type.ts"
import { escapeHtml } from "#common/text/html.ts"
import { renderBook } from "#renderer/content/artifact/archive/epub.ts"
import { renderOpenDocument } from "#renderer/content/artifact/archive/open-document.ts"
import { openArchive } from "#renderer/content/artifact/archive/zip.ts"
import { getFilename } from "#renderer/kit/path.ts"

const LISTED_NAMES = 1000

/** Returns an HTML fragment: the listing of a ZIP or JAR file, an EPUB book, or the text of an OpenDocument file. */
export async function archivePreview(bytes: Uint8Array, path: string) {
  const archive = await openArchive(bytes)
  const extension = extensionOf(path)
  if (extension === "epub") return renderBook(archive)
  if (extension !== "zip" && extension !== "jar") return renderOpenDocument(archive)
  const items = archive.names.slice(0, LISTED_NAMES).map((name) => `<li>${escapeHtml(name)}</li>`)
  return `<h1>${escapeHtml(getFilename(path))}</h1><p>${archive.names.length}</p><ul>${items.join("")}</ul>`
}
