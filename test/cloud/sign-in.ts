// The hosted sign-in page. It sets the session cookies in the format of the web products.

import { publicRoute } from "#desktop/local/http/route.ts"
import type { Accounts, ScriptedSession } from "#test/cloud/accounts.ts"

export const COOKIE_NAME = "supabase.auth.token"

/** Small enough to split even a short session over several cookies. */
const PIECE_CHARACTERS = 200
const MAX_PIECES = 8

export const signInRoutes = (accounts: Accounts) => [
  publicRoute("GET", "/", () =>
    page(`<form action="/sign-in"><label>账号 <input name="user" value="user-1"></label> <button>登录</button></form>`)
  ),
  publicRoute("GET", "/sign-in", ({ query }) => {
    // Without a `user` in the query the session is made for an empty user ID.
    const cookies = sessionCookies(accounts.session({ userID: query.get("user") ?? "" }))
    const texts = cookies.map(({ name, value }) => `${name}=${value}; Path=/; Secure; SameSite=Lax; Max-Age=86400`)
    // An assignment to `document.cookie` sets a single cookie, hence the loop.
    return page(`<p>已登录</p><script>for (const text of ${JSON.stringify(texts)}) document.cookie = text</script>`)
  })
]

/**
 * Cuts the JSON of a session into pieces, named `COOKIE_NAME` with `.0`, `.1` and so on. A reader
 * has to decode them and join them in that order.
 */
export function sessionCookies(session: ScriptedSession) {
  // Splitting by code point keeps a surrogate pair in one piece; `encodeURIComponent` throws on
  // half a pair.
  const characters = Array.from(JSON.stringify(session))
  // The pieces grow once there would be more than eight: 1000 characters make five of 200, but
  // 2000 make eight of 250.
  const size = Math.max(PIECE_CHARACTERS, Math.ceil(characters.length / MAX_PIECES))
  return Array.from({ length: Math.ceil(characters.length / size) }, (_, index) => ({
    name: `${COOKIE_NAME}.${index}`,
    value: encodeURIComponent(characters.slice(index * size, (index + 1) * size).join(""))
  }))
}

function page(body: string) {
  const headers = { "content-type": "text/html; charset=utf-8", "content-security-policy": "base-uri 'none'" }
  return new Response(`<!doctype html><title>登录</title>${body}`, { headers })
}
