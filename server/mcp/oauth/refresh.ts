// Many servers take a refresh token only once, and end the sign-in when it comes again. The client library sends it
// for every request that meets a 401: for each of several calls at once, and for each open folder.

import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js"
import { fetchAnswer } from "#server/mcp/fetch.ts"

/** Long enough for those who have read the old tokens before the new ones were stored. */
const sharedForMs = 5000

const latest = new Map<string, Promise<Response>>()

/** Gives equal refresh requests the answer of the first. */
export const fetchSharingRefreshes: FetchLike = async (url, init) => {
  const body = init?.body
  if (!(body instanceof URLSearchParams) || body.get("grant_type") !== "refresh_token")
    return await fetchAnswer(url, init)
  const key = `${url} ${body}`
  if (!latest.has(key)) {
    latest.set(key, fetchAnswer(url, init))
    setTimeout(() => latest.delete(key), sharedForMs).unref()
  }
  return (await latest.get(key)!).clone()
}
