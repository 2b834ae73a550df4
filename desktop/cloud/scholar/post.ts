// Sends requests that must not be repeated: questions to the cloud's agents, and new conversations.

import { send } from "#desktop/cloud/request/send.ts"
import { assertSessionOrDiscard, guardResponse } from "#desktop/cloud/session/guard.ts"
import type { CloudSession } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface PostOptions {
  payload: object
  headers?: Record<string, string>
  signal?: AbortSignal | undefined
  /** The limit also covers reading the answer. */
  timeoutMs?: number
}

export const EVENT_STREAM_HEADERS = { Accept: "text/event-stream" }

/** Sends the request once, without retries. The response's body fails as soon as another account signs in. */
export async function postWithSession(cloud: Cloud, session: CloudSession, url: string, options: PostOptions) {
  const { payload, headers, signal, timeoutMs } = options
  const sessionHeaders = { Authorization: `Bearer ${session.access}`, "Content-Type": "application/json" }
  const init = { method: "POST", headers: { ...headers, ...sessionHeaders }, body: JSON.stringify(payload), signal }
  const response = await send(cloud, url, init, timeoutMs)
  if (!cloud.config.managed) return response
  await assertSessionOrDiscard(cloud, response, session)
  return guardResponse(cloud, response, session)
}
