// Recognizes the addresses of the app's own pages.

export const RENDERER_SCHEME = "mq"
export const RENDERER_HOST = "renderer"
const RENDERER_ORIGIN = `${RENDERER_SCHEME}://${RENDERER_HOST}`
const PAGE_PATH = "/index.html"

let developmentUrl: URL | null = null

/** Treats the pages of a development server as the app's own. */
export function setDevelopmentServer(address: string | undefined) {
  const url = URL.parse(address ?? "")
  developmentUrl = url && /^https?:$/.test(url.protocol) ? url : null
}

export const developmentOrigin = () => developmentUrl?.origin
export const pageOrigin = () => developmentOrigin() ?? RENDERER_ORIGIN
export const pageUrl = () => `${pageOrigin()}${PAGE_PATH}`

export function isRendererUrl(address: string | undefined) {
  const url = URL.parse(address ?? "")
  if (!url) return false
  // The URL standard gives custom schemes no origin, so compare the parts.
  return `${url.protocol}//${url.host}` === RENDERER_ORIGIN || url.origin === developmentOrigin()
}

/** Returns whether the address is that of the one page that may use the bridge. */
export function isAccountRenderer(address: string) {
  const url = URL.parse(address)
  return url !== null && !url.username && !url.password && url.pathname === PAGE_PATH && isRendererUrl(address)
}

/** Removes credentials, query and fragment. */
export function addressForLog(address: string) {
  const url = URL.parse(address)
  return url ? `${url.protocol}//${url.host}${url.pathname.slice(0, 200)}` : ""
}
