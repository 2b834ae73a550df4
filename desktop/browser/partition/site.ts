// Keeps the pages that the agent uses on the site for which the user has given permission, because an address can carry
// the user's text to another one.

import type { WebContents } from "electron"
import { isSameSite } from "#desktop/browser/address.ts"
import { hasUserInputSince } from "#desktop/browser/partition/permission.ts"

interface Stay {
  /** Those for which the user has given permission, one after the other: a sign-in leads to another site and back. */
  readonly sites: readonly string[]
  readonly since: number
  /** Where the page would have gone. */
  exit?: string
  /** The last such address that the agent was told. */
  knownExit?: string
}

const stays = new WeakMap<WebContents, Stay>()

/** Holds until the user acts in the page. It may go back to the sites from which it has come, but not on again. */
export function keepOnSite(page: WebContents, site: string) {
  const { sites = [], knownExit } = stays.get(page) ?? {}
  const index = sites.findIndex((known) => isSameSite(known, site))
  const earlier = index >= 0 ? sites.slice(0, index) : site === knownExit ? sites : []
  stays.set(page, { sites: [...earlier, site], since: Date.now() })
}

export const releaseFromSite = (page: WebContents) => void stays.delete(page)

const popups = new WeakSet<WebContents>()

/** Where the popup would have gone is then known for the opener too. The user's own popups may go anywhere. */
export function followOpener(popup: WebContents, opener: WebContents) {
  const stay = stays.get(opener)
  if (!stay || hasUserInputSince(opener, stay.since)) return
  stays.set(popup, stay)
  popups.add(popup)
}

/** Whether a page must not go to an address, which is kept for `takeExit` then. */
export function isKeptFrom(page: WebContents, address: string) {
  const stay = stays.get(page)
  if (!stay || hasUserInputSince(page, stay.since) || address.startsWith("about:")) return false
  const url = URL.parse(address)
  // The origin of a "blob:" address is that of the page which has made it.
  if (url && stay.sites.some((site) => isSameSite(site, url.origin))) return false
  if (url && /^https?:$/.test(url.protocol)) {
    url.username = url.password = ""
    stay.exit = url.href
  }
  // An empty popup was only opened for the other site.
  if (popups.has(page) && /^(about:blank)?$/.test(page.getURL())) setImmediate(() => page.isDestroyed() || page.close())
  return true
}

/** Returns the last address that the page was kept from, once. */
export function takeExit(page: WebContents) {
  const stay = stays.get(page)
  const exit = stay?.exit
  if (!stay || exit === undefined) return undefined
  delete stay.exit
  stay.knownExit = exit
  return exit
}

/** Keeps a page as it is if it wants to leave. */
export function guardNavigation(page: WebContents) {
  const guard = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) => {
    if (event.isMainFrame && isKeptFrom(page, event.url)) event.preventDefault()
  }
  page.on("will-navigate", guard)
  page.on("will-redirect", guard)
}
