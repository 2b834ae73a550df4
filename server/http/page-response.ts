// Responds with one page of a list. Headers lead to the next one.

import { type HttpServerRequest, HttpServerResponse } from "effect/http"

interface NextPage {
  /** The query parameter that takes the cursor. */
  readonly parameter: string
  readonly cursor: string
  readonly limit: number
}

/** Without `next`, the page is the last one. */
export function pageResponse(
  request: HttpServerRequest.HttpServerRequest,
  items: readonly unknown[],
  next: NextPage | undefined
) {
  if (next === undefined) return HttpServerResponse.jsonUnsafe(items)
  const url = new URL(request.originalUrl, "http://127.0.0.1")
  url.searchParams.set("limit", String(next.limit))
  url.searchParams.set(next.parameter, next.cursor)
  return HttpServerResponse.jsonUnsafe(items, {
    headers: {
      "access-control-expose-headers": "Link, X-Next-Cursor",
      link: `<${url}>; rel="next"`,
      "x-next-cursor": next.cursor
    }
  })
}
