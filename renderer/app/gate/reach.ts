// Whether the current server has responded once, so that the interface can be shown.

import { createSignal, onCleanup, untrack } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import type { ServerKey } from "#renderer/sync/server/connection.ts"
import { useCheckServerHealth } from "#renderer/sync/server/health.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

const RUN_LIMIT_MS = 10_000
/** Health checks are cached, so without a delay the loop would block the page. */
const PAUSE_MS = 250

export function createReach() {
  const [server, check] = [useServer(), useCheckServerHealth()]
  const [state, setState] = createSignal<"checking" | "reached" | "unreachable">("checking")
  let running: AbortController | undefined
  onCleanup(() => running?.abort())

  /** With `isPatient`, a sidecar is asked again and again, because it may still be starting. */
  async function answers(isPatient: boolean, signal: AbortSignal) {
    const current = untrack(server.current)
    if (!current) return true
    while (!signal.aborted) {
      if ((await check(current.http)).healthy) return true
      if (!isPatient || current.type === "http") break
      await sleep(PAUSE_MS, signal)
    }
    return false
  }

  async function run(isPatient: boolean) {
    running?.abort()
    const own = (running = new AbortController())
    const isReached = await Promise.race([answers(isPatient, own.signal), sleep(RUN_LIMIT_MS, own.signal)])
    if (own.signal.aborted) return
    own.abort()
    running = undefined
    setState(isReached ? "reached" : "unreachable")
  }

  void run(true)
  return {
    state,
    retry: () => void (running ?? run(false)),
    choose(key: ServerKey) {
      server.setActive(key)
      void run(true)
    }
  }
}
