// The browser opens six connections to a host and has no switch to lift that. So event streams from 127.0.0.1, which stay
// open as long as their pages, travel under further names of the same address, which the page doesn't see.

import type { Protocol } from "devtools-protocol"

export const laneRule = "MAP *.lane.localhost 127.0.0.1"

/**
 * Only these are held up to be renamed: the browser reports each such request with its whole body, which for one with a
 * scanned paper takes half a minute. All other calls end soon, and share the six connections of the plain name.
 */
export const streamPatterns: Protocol.Fetch.RequestPattern[] = ["/event", "/event?*"].map((path) => ({
  urlPattern: `http://127.0.0.1:*${path}`
}))

/** The sixth connection stays free for preflights. */
const streamsPerLane = 5
const streams = new Map<string, { lane: number; page: object }>()

/** The address under which the request is sent: its own, unless it is for an event stream. */
export function enterLane(page: object, requestId: string, url: string): string {
  if (!/^http:\/\/127\.0\.0\.1:[^?]*\/event(\?|$)/.test(url)) return url
  streams.delete(requestId)
  const taken = Map.groupBy(streams.values(), (stream) => stream.lane)
  let lane = 1
  while ((taken.get(lane)?.length ?? 0) >= streamsPerLane) lane++
  streams.set(requestId, { lane, page })
  return url.replace("127.0.0.1", `n${lane}.lane.localhost`)
}

export function leaveLane(requestId: string): void {
  streams.delete(requestId)
}

export function leaveLanes(page: object): void {
  for (const [requestId, stream] of streams) if (stream.page === page) streams.delete(requestId)
}
