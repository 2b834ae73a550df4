// Receives the events of a server, and connects again whenever the stream ends.

import type { ServerEntry } from "#common/client/client.ts"
import type { GlobalStreamItem } from "#common/records/event.ts"
import { isPageClosing } from "#renderer/platform/browser/tabs.ts"
import { adaptServerEvent, type QueuedEvent, type ServerEventV2 } from "#renderer/sync/server/event/event.ts"
import type { Link } from "#renderer/sync/server/event/link.ts"
import type { Protocol } from "#renderer/sync/server/protocol.ts"
import { backOffMs, type Fetch, transportFor } from "#renderer/sync/server/request.ts"

/** Servers send a heartbeat every 10 or 15 seconds. A connection that sleep or a VPN has ended reports no error. */
const SILENCE_MS = 35_000

/** The time limit for the first event, which servers send at once. It grows with each retry, for slow networks. */
const FIRST_EVENT_MS = 5000

interface Subscription {
  server: ServerEntry
  fetch: Fetch
  protocol: Protocol
  link: Link
  onEvent: (event: QueuedEvent) => void
  signal: AbortSignal
  silenceMs?: number
}

/** Runs until the signal is aborted. Missed events are not repeated. Each connection begins with "server.connected". */
export async function subscribe(subscription: Subscription) {
  for (let failures = 0; !subscription.signal.aborted; failures++) {
    const firstEventMs = FIRST_EVENT_MS * Math.max(failures, 1)
    const outcome = await readStream(subscription, firstEventMs).catch((error: unknown) => ({
      hasReceivedEvent: false,
      error
    }))
    if (subscription.signal.aborted) return
    if (outcome.hasReceivedEvent) failures = 0
    // No warning if the stream has ended because the page is being reloaded.
    if (failures === 0 && !isPageClosing())
      console.warn(`Lost the events of ${subscription.server.url}`, outcome.error ?? "stream closed")
    subscription.link.markLost()
    await subscription.link.waitForRetry(backOffMs(failures))
  }
}

async function readStream(subscription: Subscription, firstEventMs: number) {
  const { server, fetch, protocol, link, onEvent, signal, silenceMs = SILENCE_MS } = subscription
  const outcome: { hasReceivedEvent: boolean; error?: unknown } = { hasReceivedEvent: false }
  const silence = new AbortController()
  const answersBefore = link.answerCount()
  let hasBytes = false
  let watchdog: ReturnType<typeof setTimeout> | undefined
  /** Waits in two halves. After sleep, the first one ends at once, and the second one leaves time for new data. */
  const restartWatchdog = (limitMs: number) => {
    clearTimeout(watchdog)
    watchdog = setTimeout(() => (watchdog = setTimeout(onSilence, limitMs / 2)), limitMs / 2)
  }
  function onBytes() {
    hasBytes = true
    restartWatchdog(silenceMs)
  }
  function onSilence() {
    outcome.error = new Error("The server fell silent")
    silence.abort(outcome.error)
    // If only the stream gets no response, a proxy is probably buffering it, and the other requests can go on.
    if (hasBytes || link.answerCount() === answersBefore) link.abortRequests()
  }

  try {
    restartWatchdog(Math.min(firstEventMs, silenceMs))
    const { stream } = await transportFor(server, observeBytes(fetch, onBytes)).stream({
      method: "GET",
      url: streams[protocol].url,
      query: streams[protocol].query,
      // Without `cache: "no-store"`, which causes a CORS preflight for each attempt. If the network is down, preflights
      // never end, and soon occupy all connections that the browser allows for a host.
      signal: AbortSignal.any([signal, silence.signal]),
      sseMaxRetryAttempts: 1,
      onSseError: (error) => (outcome.error = error)
    })
    for await (const item of stream) {
      if (!outcome.hasReceivedEvent) link.markOpen()
      outcome.hasReceivedEvent = true
      if (typeof item !== "object" || item === null) console.warn("Passed over an event that is no JSON record")
      else for (const event of streams[protocol].read(item as never)) onEvent(event)
    }
    return outcome
  } finally {
    clearTimeout(watchdog)
  }
}

const streams = {
  v1: {
    url: "/global/event",
    query: { brief: true },
    read: ({ directory, payload }: Partial<GlobalStreamItem>): QueuedEvent[] =>
      // Ignores two events that have no listeners, and would keep deltas from being joined. Older servers send them.
      !payload || payload.type === "sync" || payload.type === "server.heartbeat"
        ? []
        : [{ directory: directory || "global", payload }]
  },
  v2: {
    url: "/api/event",
    query: {},
    read: (event: ServerEventV2): QueuedEvent[] =>
      event.type ? [{ directory: event.location?.directory || "global", payload: adaptServerEvent(event) }] : []
  }
}

/** Calls `onBytes` for every chunk. A single event can contain a PDF, and take minutes on a slow network. */
const observeBytes =
  (fetch: Fetch, onBytes: () => void): Fetch =>
  async (request) => {
    const response = await fetch(request)
    if (!response.ok || !response.body) return response
    const observer = new TransformStream<Uint8Array, Uint8Array>({
      transform(bytes, output) {
        onBytes()
        output.enqueue(bytes)
      }
    })
    return new Response(response.body.pipeThrough(observer), response)
  }
