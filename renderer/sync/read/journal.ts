// Records the events that arrive while a response is awaited. It may be older or newer than they are.

export type Journal<Event> = ReturnType<typeof createJournal<Event>>

export function createJournal<Event>() {
  const open = new Set<{ isWanted: (event: Event) => boolean; events: Event[] }>()

  return {
    record(event: Event) {
      for (const entry of open) if (entry.isWanted(event)) entry.events.push(event)
    },

    /** `events` grows during `read`. Apply them to the response, and store it without an `await` in between. */
    async recordDuring<Result>(
      isWanted: (event: Event) => boolean,
      read: (events: readonly Event[]) => Promise<Result>
    ) {
      const entry = { isWanted, events: [] }
      open.add(entry)
      try {
        return await read(entry.events)
      } finally {
        open.delete(entry)
      }
    }
  }
}
