// Works around the browser's limit of six connections to a host, which no switch changes. Event streams from 127.0.0.1
// stay open as long as their page, so they are sent to further host names for the same address. The page doesn't notice
// that.

import type { Protocol } from "devtools-protocol"

export const laneRule = "MAP *.lane.localhost 127.0.0.1"

/**
 * Only event streams are intercepted for this. The browser reports an intercepted request with its complete body, which
 * takes half a minute for a scanned paper. All other requests end soon, and share the six connections of 127.0.0.1.
 */
export const streamPatterns: Protocol.Fetch.RequestPattern[] = ["/event", "/event?*"].map((path) => ({
  urlPattern: `http://127.0.0.1:*${path}`
}))

/** The sixth connection is reserved for preflight requests. */
const streamsPerLane = 5
const streams = new Map<string, { lane: number; page: object }>()

/** Returns the address to which a request is sent. It differs from the original only for event streams. */
export function enterLane(page: object, requestId: string, url: string): string {
  if (!/^http:\/\/127\.0\.0\.1:[^?]*\/event(\?|$)/.test(url)) return url
  streams.delete(requestId)
  const streamsByLane = Map.groupBy(streams.values(), (stream) => stream.lane)
  let lane = 1
  while ((streamsByLane.get(lane)?.length ?? 0) >= streamsPerLane) lane++
  streams.set(requestId, { lane, page })
  return url.replace("127.0.0.1", `n${lane}.lane.localhost`)
}

export function leaveLane(requestId: string): void {
  streams.delete(requestId)
}

export function leaveLanes(page: object): void {
  for (const [requestId, stream] of streams) if (stream.page === page) streams.delete(requestId)
}
