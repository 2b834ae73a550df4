// How requests leave this computer: through the environment's proxy, where there is one.

import type { RequestInit as UndiciInit } from "undici"
import { isLoopback } from "#common/loopback.ts"
import { proxyFor } from "#common/proxy.ts"

/** Sends a request that may take for ever: Node's own fetch gives up after five minutes of silence. */
export const send: typeof fetch = async (input, init) => {
  const proxy = proxyFor("https", process.env)
  // The desktop names one when the system's proxy is switched on.
  if (transport?.proxy !== proxy) transport = { proxy, opened: openTransport() }
  const request = await transport.opened
  // Both sides mean the same standard, in types of their own.
  return (await request(String(input), init as UndiciInit | undefined)) as unknown as Response
}

let transport: { readonly proxy: string; readonly opened: ReturnType<typeof openTransport> } | undefined

export const openTransport = async () => {
  const { Agent, EnvHttpProxyAgent, fetch } = await import("undici")
  // A call that stalls must not hold up another one on the same connection.
  const options = { allowH2: false }
  const patient = (agent: InstanceType<typeof Agent | typeof EnvHttpProxyAgent>) =>
    agent.compose(
      (dispatch) => (request, handler) => dispatch({ ...request, headersTimeout: 0, bodyTimeout: 0 }, handler)
    )
  const direct = patient(new Agent(options))
  const outside = patient(
    new EnvHttpProxyAgent({
      ...options,
      httpProxy: proxyFor("http", process.env),
      httpsProxy: proxyFor("https", process.env)
    })
  )

  return (url: string, init?: UndiciInit) =>
    fetch(url, { ...init, dispatcher: isLoopback(new URL(url).hostname) ? direct : outside })
}
