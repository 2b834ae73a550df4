// Detects which generation of the API a server has.

import { createSignal } from "solid-js"
import type { ServerEntry } from "#common/client/client.ts"
import { sleep } from "#common/client/event-stream.ts"
import { backOffMs, type Fetch, readRecord } from "#renderer/sync/server/request.ts"

export type Protocol = "v1" | "v2"

const PROBE_MS = 5000

/** Returns "v2" if the server doesn't respond, because a dialog can't wait for it. */
export const detectServerProtocol = async (server: ServerEntry, fetch?: Fetch): Promise<Protocol> =>
  (await askProtocol(server, fetch)) ?? "v2"

/** Asks until the server has responded or the signal is aborted. Never guesses. */
export function createProtocolDetection(server: ServerEntry, fetch: Fetch, signal: AbortSignal) {
  const [kind, setKind] = createSignal<Protocol>()
  const settled = Promise.withResolvers<Protocol>()
  let known: Protocol | undefined
  let pendingDetection: Promise<Protocol | undefined> | undefined

  async function detectOnce() {
    known = await askProtocol(server, fetch, signal)
    pendingDetection = undefined
    if (known) settled.resolve(setKind(known))
    return known
  }
  const detect = async () => known ?? (await (pendingDetection ??= detectOnce()))

  async function detectWithRetries() {
    for (let failures = 0; !signal.aborted && !(await detect()); failures++) await sleep(backOffMs(failures), signal)
  }
  void detectWithRetries()

  return {
    kind,
    settled: settled.promise,
    /** Asks at once, unless the protocol is known. */
    detect,
    /** Rejects if the server can't be reached, so that a user's action fails instead of running much later. */
    async requireProtocol() {
      const protocol = await detect()
      if (!protocol) throw new TypeError(`Failed to fetch: no agent server answers at ${server.url}`)
      return protocol
    }
  }
}

async function askProtocol(server: ServerEntry, fetch?: Fetch, signal?: AbortSignal): Promise<Protocol | undefined> {
  if ((await probe(server, "/global/health", fetch, signal))?.["healthy"] === true) return "v1"
  const answer = await probe(server, "/api/health", fetch, signal)
  if (typeof answer?.["pid"] === "number") return "v2"
  if (answer?.["healthy"] === true) return "v1"
  return undefined
}

async function probe(server: ServerEntry, route: string, fetch?: Fetch, callerSignal?: AbortSignal) {
  const signal = AbortSignal.any([AbortSignal.timeout(PROBE_MS), ...(callerSignal ? [callerSignal] : [])])
  return (await readRecord(server, route, { fetch, signal })).record
}
