// The `fetch` for cloud requests of the main process. It uses Chromium's network stack, which supports the system's
// proxy and certificates. Requests to this computer, or with a proxy from environment variables, use Node's `fetch`.

import { isRecord } from "#common/json.ts"
import { isLoopback } from "#common/network/loopback.ts"
import { proxyFor } from "#common/network/proxy.ts"
import { isWebAddress } from "#common/network/web-address.ts"

type Variables = Readonly<Record<string, string | undefined>>
type Fetch = typeof fetch

export interface TransportEvent {
  /** Without secrets: the query, which can have a signature, and the tokens of invitations. */
  path: string
  transport: "system" | "node"
  duration: number
  /** "ok" means that there was a response, with any status. */
  result: "ok" | "timeout" | "cancelled" | "network"
}

interface TransportInput {
  systemFetch: Fetch
  nodeFetch?: Fetch
  variables?: Variables
  log: (event: TransportEvent) => void
}

const INVITATION = /(\/writing\/projects\/(?:join|[^/]+\/share)\/)[^/]+/

export function createDesktopTransport(input: TransportInput): Fetch {
  const { systemFetch, nodeFetch = fetch, variables = process.env, log } = input

  return async (address, init) => {
    const url = new URL(address instanceof Request ? address.url : address)
    const transport = isLoopback(url.hostname) || hasExplicitProxy(url, variables) ? "node" : "system"
    const startedAt = performance.now()
    const report = (result: TransportEvent["result"]) =>
      log({
        path: url.pathname.replace(INVITATION, "$1*"),
        transport,
        duration: Math.round(performance.now() - startedAt),
        result
      })
    try {
      const response = await (transport === "node"
        ? nodeFetch(address, init)
        : systemFetch(address, { ...init, credentials: "omit" }))
      report("ok")
      return response
    } catch (error) {
      report(init?.signal?.aborted ? abortResult(init.signal.reason) : "network")
      throw error
    }
  }
}

function abortResult(reason: unknown) {
  const { name, code } = isRecord(reason) ? reason : {}
  return name === "TimeoutError" || code === "timeout" ? "timeout" : "cancelled"
}

function hasExplicitProxy(url: URL, variables: Variables) {
  const proxy = (url.protocol === "https:" && proxyFor("https", variables)) || proxyFor("http", variables)
  return isWebAddress(proxy)
}
