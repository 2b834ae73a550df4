// A cloud for tests: the routes of the local services, and scripted answers for what only a real cloud has.

import { mkdtempSync, rmSync } from "node:fs"
import type { IncomingHttpHeaders } from "node:http"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Readable } from "node:stream"
import { buffer } from "node:stream/consumers"
import { parseJson } from "#common/json.ts"
import { PRODUCT_VARIABLES } from "#common/product.ts"
import { findRoute, type Handler, type Method, type Route, route } from "#desktop/local/http/route.ts"
import { listenOnLoopback, serve } from "#desktop/local/http/server.ts"
import { localRoutes } from "#desktop/local/routes.ts"
import { openServices } from "#desktop/local/services.ts"
import { createAccounts } from "#test/cloud/accounts.ts"
import { createGateway, GATEWAY_PATH } from "#test/cloud/gateway.ts"
import { signInRoutes } from "#test/cloud/sign-in.ts"

export type Cloud = Awaited<ReturnType<typeof openCloud>>

export interface Seen {
  method: string
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  /** The body, if it is JSON. */
  body: unknown
}

export async function openCloud({ port = 0 } = {}) {
  const directory = mkdtempSync(join(tmpdir(), "cloud-"))
  const services = openServices(directory)
  const accounts = createAccounts()
  const requests: Seen[] = []
  const { gateway, routes: gatewayRoutes } = createGateway(requests)
  const routes: Route[] = [...signInRoutes(accounts), ...accounts.routes, ...gatewayRoutes, ...localRoutes(services)]

  const { url, close } = await listenOnLoopback(port, async (request, response) => {
    const { method = "", url: target, headers, socket } = request
    const bytes = await buffer(request).catch(() => undefined)
    // The caller has hung up.
    if (!bytes) return
    const { pathname: path, searchParams: query } = new URL(target ?? "", "http://127.0.0.1")
    requests.push({ method, path, query, headers, body: parseJson(bytes.toString()) })
    const again = Object.assign(Readable.from([bytes]), { method, url: target, headers, socket })
    await serve({ routes, authenticate: accounts.userOf }, again, response)
  })

  return {
    url,
    /** The environment of an app that uses this cloud. */
    env: {
      RZ_BACKEND_URL: url,
      RZ_AUTH_URL: url,
      RZ_AUTH_PUBLIC_KEY: "public-key",
      [PRODUCT_VARIABLES.signIn]: url,
      [PRODUCT_VARIABLES.chat]: url
    },
    /** To add to `env` for a cloud with a model gateway. */
    gatewayEnv: { QUORVEL_MODEL_GATEWAY_URL: url + GATEWAY_PATH },
    gateway,
    session: accounts.session,
    /** Makes this access token invalid before it expires. */
    revoke: accounts.revoke,
    /** The profile names, by user id. */
    names: accounts.names,
    requests,
    seen: (method: Method, path: string) => requests.filter((seen) => seen.method === method && seen.path === path),
    /** Replaces or adds a route, until the returned function is called. */
    answer<const Path extends string>(
      method: Method,
      path: Path,
      handler: Handler<Path>,
      { isPublic = findRoute(routes, method, path)?.isPublic ?? false } = {}
    ) {
      const row = { ...route(method, path, handler), isPublic }
      routes.unshift(row)
      return () => void (routes.includes(row) && routes.splice(routes.indexOf(row), 1))
    },
    async [Symbol.asyncDispose]() {
      await close()
      await services.close()
      rmSync(directory, { recursive: true, force: true })
    }
  }
}
