// The open main windows, and the ids of those that the next start opens again.

interface Persistence {
  read: () => unknown
  write: (ids: string[]) => void
  /** Removes what is kept for a window that will not come back. */
  cleanUp: (id: string) => void
}

/** When the desktop ends the app, its windows go one by one, and only then is it asked to quit. */
const FORGET_DELAY_MS = 500

export function createWindowRegistry<Window>(persistence: Persistence) {
  const windows = new Map<string, Window>()
  /** Closed a moment ago, while others stayed open. */
  const leaving = new Set<string>()
  let lastFocusedId: string | undefined
  let isQuitting = false

  function persisted() {
    const ids = persistence.read()
    return Array.isArray(ids) ? ids.filter((id): id is string => typeof id === "string" && id !== "") : []
  }

  function forget(id: string) {
    if (!leaving.delete(id)) return
    persistence.write(persisted().filter((other) => other !== id))
    persistence.cleanUp(id)
  }

  return {
    persisted,
    all: () => [...windows].map(([id, window]) => ({ id, window })),
    setQuitting(quitting = true) {
      isQuitting = quitting
      for (const id of leaving) forget(id)
    },
    register(id: string, window: Window) {
      windows.set(id, window)
      lastFocusedId ??= id
      if (!persisted().includes(id)) persistence.write([...persisted(), id])
    },
    focused: (id: string) => void (lastFocusedId = id),
    lastFocused: () => (lastFocusedId === undefined ? undefined : windows.get(lastFocusedId)),
    closed(id: string) {
      windows.delete(id)
      if (lastFocusedId === id) [lastFocusedId] = windows.keys()
      if (isQuitting || windows.size === 0) return leaving.clear()
      leaving.add(id)
      setTimeout(forget, FORGET_DELAY_MS, id)
    }
  }
}
