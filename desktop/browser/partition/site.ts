// Keeps the pages that the agent uses on the site for which the user has given permission, because an address can carry
// the user's text to another one.

import type { WebContents } from "electron"
import { isSameSite, webAddress } from "#desktop/browser/address.ts"
import { hasUserInputSince } from "#desktop/browser/partition/permission.ts"

interface Stay {
  readonly site: string
  readonly since: number
  /** Where the page would have gone. */
  exit?: string
}

const stays = new WeakMap<WebContents, Stay>()

/** Holds until the user acts in the page. */
export const keepOnSite = (page: WebContents, site: string) => void stays.set(page, { site, since: Date.now() })

export const releaseFromSite = (page: WebContents) => void stays.delete(page)

const popups = new WeakSet<WebContents>()

/** Where the popup would have gone is then known for the opener too. */
export function followOpener(popup: WebContents, opener: WebContents) {
  const stay = stays.get(opener)
  if (!stay) return
  stays.set(popup, stay)
  popups.add(popup)
}

/** Whether a page must not go to an address, which is kept for `takeExit` then. */
export function isKeptFrom(page: WebContents, address: string) {
  const stay = stays.get(page)
  if (!stay || !webAddress(address) || isSameSite(stay.site, address) || hasUserInputSince(page, stay.since))
    return false
  stay.exit = address
  // An empty popup was only opened for the other site.
  if (popups.has(page) && /^(about:blank)?$/.test(page.getURL())) setImmediate(() => page.isDestroyed() || page.close())
  return true
}

/** Returns the last address that the page was kept from, once. */
export function takeExit(page: WebContents) {
  const stay = stays.get(page)
  const exit = stay?.exit
  if (stay) delete stay.exit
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
