// Where the address bar leads, and to which page a conversation comes back.

import { RESEARCH_BROWSER_START_URL } from "#common/product.ts"
import { isCnkiError, isCnkiVerification, RESEARCH_SITES } from "#common/research-sites.ts"

/** An address as it is, a host's name with https, and anything else as keywords to search for. */
export function browserTarget(typed: string) {
  const text = typed.trim()
  const host = isBareHost(text) ? `https://${text}` : ""
  return plainAddress(text) ?? plainAddress(host) ?? searchAddress(text)
}

export const isBareHost = (typed: string) => /^[\w.-]+\.[a-z]{2,}(\/.*)?$/i.test(typed.trim())

/** With Chinese words as words. What can't be seen stays encoded, and the text still leads to the same page. */
export const readableAddress = (address: string) =>
  address.replace(/(%[89a-f][\da-f])+/gi, (bytes) => {
    try {
      return decodeURIComponent(bytes).replace(/[\s\p{C}]/gu, encodeURIComponent)
    } catch {
      return bytes
    }
  })

/** A verification or an error is over by the time that somebody comes back to it. */
export function restorableBrowserURL(address: string | undefined) {
  const url = plainAddress(address ?? "")
  if (!url || isCnkiError(url)) return RESEARCH_BROWSER_START_URL
  return isCnkiVerification(url) ? RESEARCH_SITES.cnki.results : url
}

/** Nothing for what is no page of the web, or names a user. */
function plainAddress(address: string) {
  const url = URL.parse(address)
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined
}

const searchAddress = (words: string) =>
  `${RESEARCH_SITES.arxiv.search}?query=${encodeURIComponent(words)}&searchtype=all`
