// Reads the addresses of writing pages.

import { isUUID } from "#common/json.ts"

/**
 * Whether the desktop adapts this page: a document, the list of documents, or the LaTeX page. The address must have
 * "embed=1", which the product can drop later, so an `admitted` page doesn't need it.
 */
export function isLambrekEmbeddedSurface(address: string, writingURL: string, admitted = false) {
  const url = URL.parse(address)
  if (!url || url.origin !== new URL(writingURL).origin || url.username || url.password) return false
  if (!["/", "/latex"].includes(url.pathname) || url.searchParams.has("desktop_manager")) return false
  return admitted || url.searchParams.get("embed") === "1"
}

export function lambrekDocumentID(address: string, writingURL: string, admitted = false) {
  if (!isLambrekEmbeddedSurface(address, writingURL, admitted)) return undefined
  const { pathname, searchParams } = new URL(address)
  const id = searchParams.get("doc")
  return pathname === "/" && isUUID(id) ? id : undefined
}
