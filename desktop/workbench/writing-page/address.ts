// What the address of a writing page says about it.

import { isUUID } from "#common/json.ts"

/**
 * Whether the page is one that the desktop adapts: a document, the product's list of them, or its LaTeX page. One that
 * was `admitted` before may have dropped "embed=1" on its way.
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
