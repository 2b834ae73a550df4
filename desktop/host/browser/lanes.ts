// The browser opens six connections to a host and has no switch to lift that. So calls to 127.0.0.1 beyond the fifth
// travel under further names of the same address, which the page doesn't see. The sixth stays free for preflights.

export const laneRule = "MAP *.lane.localhost 127.0.0.1"

const callsPerLane = 5
const calls = new Map<string, { lane: number; page: object }>()

/** The address under which the call is sent. */
export function enterLane(page: object, requestId: string, url: string): string {
  calls.delete(requestId)
  const taken = Map.groupBy(calls.values(), (call) => call.lane)
  let lane = 0
  while ((taken.get(lane)?.length ?? 0) >= callsPerLane) lane++
  calls.set(requestId, { lane, page })
  return lane === 0 ? url : url.replace("127.0.0.1", `n${lane}.lane.localhost`)
}

export function leaveLane(requestId: string): void {
  calls.delete(requestId)
}

export function leaveLanes(page: object): void {
  for (const [requestId, call] of calls) if (call.page === page) calls.delete(requestId)
}
