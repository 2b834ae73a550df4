// The process-wide channel of all events, from which the server's event streams read.

import type { GlobalEvent } from "#common/records/event.ts"

type Handler = (event: GlobalEvent) => void

const handlers = new Set<Handler>()

export const GlobalBus = {
  on: (handler: Handler) => void handlers.add(handler),
  off: (handler: Handler) => void handlers.delete(handler),
  emit: (event: GlobalEvent) => {
    // A copy, so that a handler added during the event doesn't get this event.
    for (const handler of Array.from(handlers)) handler(event)
  }
}
