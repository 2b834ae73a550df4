// Which addresses are the app's own.

export const RENDERER_SCHEME = "mq"
export const RENDERER_HOST = "renderer"
export const RENDERER_ORIGIN = `${RENDERER_SCHEME}://${RENDERER_HOST}`
const PAGE_PATH = "/index.html"

let developmentUrl: URL | null = null

/** Makes the pages of a development server count as the app's own. */
export function useDevelopmentServer(address: string | undefined) {
  const url = URL.parse(address ?? "")
  developmentUrl = url && /^https?:$/.test(url.protocol) ? url : null
}

export const developmentOrigin = () => developmentUrl?.origin
export const pageUrl = () => `${developmentOrigin() ?? RENDERER_ORIGIN}${PAGE_PATH}`

export function isRendererUrl(address: string | undefined) {
  const url = URL.parse(address ?? "")
  if (!url) return false
  // A scheme that the URL standard doesn't know has no origin to compare.
  return `${url.protocol}//${url.host}` === RENDERER_ORIGIN || url.origin === developmentOrigin()
}

/** The one page that may use the bridge. */
export function isAccountRenderer(address: string) {
  const url = URL.parse(address)
  return url !== null && !url.username && !url.password && url.pathname === PAGE_PATH && isRendererUrl(address)
}

/** Without credentials, query and fragment. */
export function addressForLog(address: string) {
  const url = URL.parse(address)
  return url ? `${url.protocol}//${url.host}${url.pathname.slice(0, 200)}` : ""
}
