import { coalesceServerEvents } from "#renderer/sync/server/event/coalesce.ts"
import type { QueuedEvent } from "#renderer/sync/server/event/event.ts"

const BATCH_MS = 16

/** Gathers events into batches, until the signal fires. Answers the function that adds one. */
export function createEventQueue(deliver: (batch: readonly QueuedEvent[]) => void, signal: AbortSignal) {
  const { port1, port2 } = new MessageChannel()
  let queued: QueuedEvent[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  let isPosted = false

  function flush() {
    clearTimeout(timer)
    const batch = queued
    queued = []
    timer = undefined
    isPosted = false
    if (batch.length > 0 && !signal.aborted) deliver(coalesceServerEvents(batch))
  }

  port1.addEventListener("message", flush)
  port1.start()
  signal.addEventListener("abort", () => port1.close())

  return (event: QueuedEvent) => {
    queued.push(event)
    // A hidden window gets no frames, and timers as seldom as once a minute; its notifications hang on these events.
    if (!document.hidden) timer ??= setTimeout(flush, BATCH_MS)
    else if (!isPosted) {
      isPosted = true
      port2.postMessage(null)
    }
  }
}
