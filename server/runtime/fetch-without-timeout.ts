// Sends HTTP requests, through the proxy of the environment if there is one.

import type { RequestInit as UndiciInit } from "undici"
import { noTimeoutDispatcher } from "#common/client/no-timeout-dispatcher.ts"
import { isLoopback } from "#common/loopback.ts"
import { proxyFor } from "#common/proxy.ts"

/** Like `fetch`, but without a timeout. Node's own gives up after five minutes without data. */
export const fetchWithoutTimeout: typeof fetch = async (input, init) => {
  const proxy = proxyFor("https", process.env)
  // The proxy can change while the server runs: the desktop sets it when the system's proxy is switched on.
  if (transport?.proxy !== proxy) transport = { proxy, opened: openTransport() }
  const request = await transport.opened
  // undici and TypeScript's DOM library have different types for the same standard.
  return (await request(String(input), init as UndiciInit | undefined)) as unknown as Response
}

let transport: { readonly proxy: string; readonly opened: ReturnType<typeof openTransport> } | undefined

export async function openTransport() {
  const httpProxy = proxyFor("http", process.env)
  const httpsProxy = proxyFor("https", process.env)
  // Without a proxy, Node's own client is enough. Loading undici would take 5 % of the start.
  if (!httpProxy && !httpsProxy)
    return (url: string, init?: UndiciInit) => fetch(url, { ...init, dispatcher: noTimeoutDispatcher } as RequestInit)

  const { Agent, EnvHttpProxyAgent, fetch: fetchThrough } = await import("undici")
  // HTTP/2 would share a connection, where a stalled call blocks others.
  const options = { allowH2: false }
  const withoutTimeouts = (agent: InstanceType<typeof Agent | typeof EnvHttpProxyAgent>) =>
    agent.compose(
      (dispatch) => (request, handler) => dispatch({ ...request, headersTimeout: 0, bodyTimeout: 0 }, handler)
    )
  const direct = withoutTimeouts(new Agent(options))
  const throughProxy = withoutTimeouts(new EnvHttpProxyAgent({ ...options, httpProxy, httpsProxy }))

  return (url: string, init?: UndiciInit) =>
    fetchThrough(url, { ...init, dispatcher: isLoopback(new URL(url).hostname) ? direct : throughProxy })
}
