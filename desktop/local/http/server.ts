// The HTTP server on loopback. It refuses requests from web pages and from programs without a token.

import { once } from "node:events"
import { createServer, type RequestListener, type ServerResponse } from "node:http"
import { pipeline } from "node:stream/promises"
import { KEEP_ALIVE_BUFFER_MS } from "#common/network/keep-alive.ts"
import { bodyOf, type Incoming } from "#desktop/local/http/body.ts"
import { HttpError, storageFailure } from "#desktop/local/http/error.ts"
import { findRoute, paramsOf, type Route } from "#desktop/local/http/route.ts"

interface Site {
  routes: readonly Route[]
  /** Returns the user's id, or undefined if the token is invalid. */
  authenticate: (token: string) => string | undefined
}

/**
 * A stored file can be HTML or SVG from an untrusted source, whose scripts must not run when it is opened as a page.
 */
const HEADERS = {
  "x-content-type-options": "nosniff",
  "content-security-policy": "sandbox",
  "cache-control": "no-store"
}

const CLOSE_TIMEOUT_MS = 1000

export const listen = ({ port, ...site }: Site & { port: number }) =>
  listenOnLoopback(port, (request, response) => void serve(site, request, response))

export async function listenOnLoopback(port: number, listener: RequestListener) {
  const server = createServer({ keepAliveTimeoutBuffer: KEEP_ALIVE_BUFFER_MS }, listener).listen(port, "127.0.0.1")
  await once(server, "listening")
  const address = server.address()
  return {
    url: `http://127.0.0.1:${typeof address === "object" ? address?.port : port}`,
    /** Lets running requests finish, because one may still save something. */
    async close() {
      const closed = once(server.close(), "close")
      const timer = setTimeout(() => server.closeAllConnections(), CLOSE_TIMEOUT_MS)
      await closed
      clearTimeout(timer)
    }
  }
}

/** Never rejects. */
export async function serve(site: Site, request: Incoming, response: ServerResponse) {
  const disconnection = new AbortController()
  response.once("close", () => response.writableFinished || disconnection.abort())
  const url = URL.parse(request.url ?? "", "http://127.0.0.1")
  const route = url ? findRoute(site.routes, request.method ?? "", url.pathname) : undefined
  // Logs the route's pattern, because the path may contain a signature.
  const report = (error: unknown) =>
    disconnection.signal.aborted || console.error(`${request.method} ${route?.path}`, error)

  async function answer() {
    const userID = authenticateRequest(site, request, route)
    if (!url || !route) throw new HttpError("not_found", "No such route")
    const params = paramsOf(route, url.pathname)
    const value = await route.answer({
      ...bodyOf(request),
      params,
      query: url.searchParams,
      userID,
      signal: disconnection.signal
    })
    if (value instanceof Response) return value
    return value === undefined ? new Response(null, { status: 204 }) : Response.json(value)
  }

  const result = await answer().catch((error: unknown) => {
    if (error instanceof HttpError) return error.response()
    report(error)
    return (storageFailure(error) ?? new HttpError("internal", "The local services failed")).response()
  })
  request.resume()
  await send(result, response).catch((error: unknown) => {
    report(error)
    response.destroy()
  })
}

/** Checks who sends the request. Cookies are never read, and CORS headers never sent, so no web page gets access. */
function authenticateRequest(site: Site, { headers, socket }: Incoming, route: Route | undefined) {
  // Prevents DNS rebinding: a page whose host name resolves to 127.0.0.1 would count as same-origin.
  if (headers.host !== `127.0.0.1:${socket.localPort}`) throw new HttpError("forbidden", "Unknown host")
  if (headers.origin !== undefined) throw new HttpError("forbidden", "Pages may not call the local services")
  const [, token] = /^Bearer (\S+)$/i.exec(headers.authorization ?? "") ?? []
  const userID = token === undefined ? undefined : site.authenticate(token)
  if (userID === undefined && !route?.isPublic) throw new HttpError("unauthorized", "A valid token is required")
  return userID
}

async function send({ status, headers, body }: Response, response: ServerResponse) {
  response.writeHead(status, { ...HEADERS, ...Object.fromEntries(headers) })
  await pipeline(body ?? [], response)
}
