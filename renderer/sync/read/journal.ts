// An answer and the event stream travel apart, so every read races with the events that arrive while it runs.

export type Journal<Event> = ReturnType<typeof createJournal<Event>>

export function createJournal<Event>() {
  const open = new Set<{ wants: (event: Event) => boolean; events: Event[] }>()

  return {
    record(event: Event) {
      for (const entry of open) if (entry.wants(event)) entry.events.push(event)
    },

    /** `events` grows while `read` runs. Lay them over the answer and store it without an `await` in between. */
    async during<Result>(wants: (event: Event) => boolean, read: (events: readonly Event[]) => Promise<Result>) {
      const entry = { wants, events: [] }
      open.add(entry)
      try {
        return await read(entry.events)
      } finally {
        open.delete(entry)
      }
    }
  }
}
