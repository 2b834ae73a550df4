import { randomUUID } from "node:crypto"
import { usage } from "#desktop/cloud/billing/usage.ts"
import { CONNECTION_LOST, finalAnswer, withoutRetry } from "#desktop/cloud/gateway/refusal.ts"
import { sendManaged } from "#desktop/cloud/request/request.ts"
import { watchBody } from "#desktop/cloud/request/stream.ts"
import { guardResponse } from "#desktop/cloud/session/guard.ts"
import { type CloudSession, currentSession } from "#desktop/cloud/session/saved.ts"
import { type Cloud, endpoint } from "#desktop/cloud/settings.ts"

const USAGE_INTERVAL_MS = 30_000

/** A `fetch` for the two routes of the model gateway that adds the account's token. It has no time-out of its own. */
export async function modelFetch(cloud: Cloud, gateway: string, input: string | URL | Request, init?: RequestInit) {
  const base = endpoint(gateway)
  const request = new Request(input, init)
  const isCompletion = request.url === `${base}/chat/completions`
  if (!isCompletion && request.url !== `${base}/models`) throw new Error("Quorvel模型请求地址不匹配")
  // The signal of a `Request` follows the caller's signal only until the request is garbage collected, so use the
  // original.
  const signal = init?.signal ?? (input instanceof Request ? input.signal : undefined)

  // This request finds an expired sign-in, and renews the tokens if the client manages them, before anything is
  // charged.
  if (Date.now() - cloud.lastActive > USAGE_INTERVAL_MS) {
    await usage(cloud, undefined, signal)
    cloud.lastActive = Date.now()
  }

  const session = await currentSession(cloud, signal)
  const { url, method, headers } = request
  if (!headers.has("X-Quorvel-Request-ID")) headers.set("X-Quorvel-Request-ID", randomUUID())
  const body = request.body && (await request.arrayBuffer())
  const reportLostConnection = (error: unknown) => {
    signal?.throwIfAborted()
    console.warn(`The connection to the model gateway failed: ${error}`)
    return CONNECTION_LOST
  }
  async function sendWith({ access }: CloudSession) {
    headers.set("Authorization", `Bearer ${access}`)
    const options = { method, headers, body, signal: signal ?? null, redirect: "error" } as const
    // The error has no cause: callers that recognise a broken connection would retry, and the user would pay twice.
    const explain = (error: unknown) => new Error(reportLostConnection(error))
    try {
      return watchBody(await cloud.config.fetch(url, options), { explain })
    } catch (error) {
      return finalAnswer(reportLostConnection(error))
    }
  }

  // A refused token costs nothing, so the request can be sent again.
  const response = cloud.config.managed
    ? guardResponse(cloud, await sendManaged(cloud, session, sendWith), session)
    : await sendWith(session)
  return isCompletion ? withoutRetry(response) : response
}
