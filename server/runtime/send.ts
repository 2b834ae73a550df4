// How requests leave this computer: through the environment's proxy, where there is one.

import type { RequestInit as UndiciInit } from "undici"
import { patientDispatcher } from "#common/client/patient-dispatcher.ts"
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

export async function openTransport() {
  const [httpProxy, httpsProxy] = [proxyFor("http", process.env), proxyFor("https", process.env)]
  // Node's own client is loaded anyway, and a second one would be a twentieth of a start.
  if (!httpProxy && !httpsProxy)
    return (url: string, init?: UndiciInit) => fetch(url, { ...init, dispatcher: patientDispatcher } as RequestInit)

  const { Agent, EnvHttpProxyAgent, fetch: fetchThrough } = await import("undici")
  // A call that stalls must not hold up another one on the same connection.
  const options = { allowH2: false }
  const patient = (agent: InstanceType<typeof Agent | typeof EnvHttpProxyAgent>) =>
    agent.compose(
      (dispatch) => (request, handler) => dispatch({ ...request, headersTimeout: 0, bodyTimeout: 0 }, handler)
    )
  const direct = patient(new Agent(options))
  const outside = patient(new EnvHttpProxyAgent({ ...options, httpProxy, httpsProxy }))

  return (url: string, init?: UndiciInit) =>
    fetchThrough(url, { ...init, dispatcher: isLoopback(new URL(url).hostname) ? direct : outside })
}
