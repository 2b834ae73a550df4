// The allowed addresses of the sign-in window.

export const WECHAT_ORIGIN = "https://open.weixin.qq.com"

export function isSignInAddress(address: string, allowed: readonly string[]) {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false
  return [WECHAT_ORIGIN, ...allowed].some((other) => URL.parse(other)?.origin === url.origin)
}

/** Makes the QR page redirect within its own frame. Returns undefined if the address needs no change. */
export function wechatSelfRedirect(address: string) {
  const url = URL.parse(address)
  if (url?.origin !== WECHAT_ORIGIN || url.pathname !== "/connect/qrconnect") return undefined
  if (url.searchParams.get("self_redirect") === "true") return undefined
  url.searchParams.set("self_redirect", "true")
  return url.href
}
