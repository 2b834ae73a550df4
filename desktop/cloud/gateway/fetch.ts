import { randomUUID } from "node:crypto"
import { usage } from "#desktop/cloud/billing/usage.ts"
import { CONNECTION_LOST, finalAnswer, withoutRetry } from "#desktop/cloud/gateway/refusal.ts"
import { relay } from "#desktop/cloud/request/stream.ts"
import { admit, guardResponse } from "#desktop/cloud/session/guard.ts"
import { snapshot } from "#desktop/cloud/session/saved.ts"
import { type Cloud, endpoint } from "#desktop/cloud/settings.ts"

const USAGE_INTERVAL_MS = 30_000

/** `fetch` for the model gateway's two routes, as the signed-in account. Only the caller's signal limits its time. */
export async function modelFetch(cloud: Cloud, gateway: string, input: string | URL | Request, init?: RequestInit) {
  const base = endpoint(gateway)
  const request = new Request(input, init)
  const isCompletion = request.url === `${base}/chat/completions`
  if (!isCompletion && request.url !== `${base}/models`) throw new Error("Quorvel模型请求地址不匹配")
  // A request's own signal follows the caller's only for as long as the request is not garbage collected.
  const signal = init?.signal ?? (input instanceof Request ? input.signal : undefined)

  // This finds a lapsed sign-in, and where the client renews its own tokens renews them, before anything is charged.
  if (Date.now() - cloud.lastActive > USAGE_INTERVAL_MS) {
    await usage(cloud, undefined, signal)
    cloud.lastActive = Date.now()
  }

  const session = await snapshot(cloud, signal)
  const { url, method, headers } = request
  headers.set("Authorization", `Bearer ${session.access}`)
  if (!headers.has("X-Quorvel-Request-ID")) headers.set("X-Quorvel-Request-ID", randomUUID())
  const body = request.body && (await request.arrayBuffer())
  const lost = (error: unknown) => {
    signal?.throwIfAborted()
    console.warn(`The connection to the model gateway failed: ${error}`)
    return CONNECTION_LOST
  }
  let response: Response
  try {
    response = await cloud.config.fetch(url, { method, headers, body, signal: signal ?? null, redirect: "error" })
  } catch (error) {
    return finalAnswer(lost(error))
  }
  // Without its cause: a caller who recognises a broken connection asks again, and pays again.
  response = relay(response, { explain: (error) => new Error(lost(error)) })

  if (cloud.config.managed) {
    await admit(cloud, response, session)
    response = guardResponse(cloud, response, session)
  }
  return isCompletion ? withoutRetry(response) : response
}
