// The page that runs what the agent has written, and the sites that it may contact. The user allows each site by its name,
// because prompt injection could make the page send out the user's text.

/** A frame with `srcdoc` would inherit the policy of the app's page, which blocks its scripts. */
export const SANDBOX_PAGE = "sandbox.html"

/** Names without a wildcard, which would stand for other sites too. */
const SITE = /^https?:\/\/[\w.-]+(:\d+)?$/

/** Returns the origin that the user is asked about, or undefined if the address leads to no site. */
export function siteOf(address: string) {
  const { origin } = URL.parse(address.replace(/^ws/, "http")) ?? {}
  return origin !== undefined && SITE.test(origin) ? origin : undefined
}

/** The page takes its policy from the query, and its server the header `connectionAllowlist`. */
export const sandboxAddress = (sites: readonly string[]) =>
  `${SANDBOX_PAGE}?sites=${encodeURIComponent(sites.flatMap(addressesOf).join(" "))}`

/** A site may also use its encrypted address, and web sockets. */
const addressesOf = (site: string) =>
  (site.startsWith("https") ? ["https", "wss"] : ["http", "ws", "https", "wss"]).map(
    (scheme) => scheme + site.slice(site.indexOf(":"))
  )

/**
 * No content security policy covers WebRTC and preconnecting links, and both could leak the user's text. This header does,
 * also in all frames that the page creates. Chromium supports it since version 152, Firefox and Safari don't.
 */
export function connectionAllowlist(query: string) {
  const sites = new URLSearchParams(query).get("sites") ?? ""
  const addresses = sites.split(" ").filter((address) => siteOf(address) !== undefined)
  // The page's policy checks where a redirect leads.
  return `(${addresses.map((address) => `"${address}"`).join(" ")});redirects=allow`
}
