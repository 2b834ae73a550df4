import { isCnkiError, isCnkiVerification, RESEARCH_SITES } from "#common/research-sites.ts"

/** Turns typed text into the address to open: a URL as it is, a bare host name with https, or else a search. */
export function browserTarget(typed: string) {
  const text = typed.trim()
  const host = isBareHost(text) ? `https://${text}` : ""
  return plainAddress(text) ?? plainAddress(host) ?? searchAddress(text)
}

/** Matches names like "a.org/x", "localhost" and IP addresses, all with or without a port. */
export const isBareHost = (typed: string) =>
  /^(localhost|\d+(\.\d+){3}|[\w.-]+\.[a-z]{2,})(:\d+)?(\/.*)?$/i.test(typed.trim())

/** Decodes Chinese characters for display. Invisible ones stay encoded, so the shown text still opens the same page. */
export const readableAddress = (address: string) =>
  address.replace(/(%[89a-f][\da-f])+/gi, (bytes) => {
    try {
      return decodeURIComponent(bytes).replace(/[\s\p{C}]/gu, encodeURIComponent)
    } catch {
      return bytes
    }
  })

/**
 * Returns the address to restore, or undefined for the start page. Verification pages have expired by then, so the
 * site's own start page replaces them.
 */
export function restorableBrowserURL(address: string | undefined) {
  const url = plainAddress(address ?? "")
  if (!url || isCnkiError(url)) return undefined
  return isCnkiVerification(url) ? RESEARCH_SITES.cnki.results : url
}

/** Returns undefined unless it is a web address without credentials. */
function plainAddress(address: string) {
  const url = URL.parse(address)
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined
}

const searchAddress = (words: string) =>
  `${RESEARCH_SITES.arxiv.search}?query=${encodeURIComponent(words)}&searchtype=all`
