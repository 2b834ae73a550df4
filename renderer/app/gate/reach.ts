// Whether the interface may stand: the current server has to have answered once.

import { createSignal, onCleanup, untrack } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import type { ServerKey } from "#renderer/sync/server/connection.ts"
import { useCheckServerHealth } from "#renderer/sync/server/health.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

const RUN_LIMIT_MS = 10_000
/** A result is cached, so without a pause the checks would spin in microtasks and freeze the page. */
const PAUSE_MS = 250

export function createReach() {
  const [server, check] = [useServer(), useCheckServerHealth()]
  const [state, setState] = createSignal<"checking" | "reached" | "unreachable">("checking")
  let running: AbortController | undefined
  onCleanup(() => running?.abort())

  /** A server of our own may still be starting, so a patient run asks it again and again. */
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
