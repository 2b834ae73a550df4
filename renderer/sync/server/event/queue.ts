import { coalesceServerEvents } from "#renderer/sync/server/event/coalesce.ts"
import type { QueuedEvent } from "#renderer/sync/server/event/event.ts"

const BATCH_MS = 16

/** Returns a function that adds an event to the current batch. Stops when the signal is aborted. */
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
    // Browsers delay the timers of a hidden window by up to a minute, which would also delay its notifications.
    if (!document.hidden) timer ??= setTimeout(flush, BATCH_MS)
    else if (!isPosted) {
      isPosted = true
      port2.postMessage(null)
    }
  }
}
