// Tracks the open main windows, and the ids of those that the next start restores.

interface Persistence {
  read: () => unknown
  write: (ids: string[]) => void
  /** Removes the stored data of a window that won't be restored. */
  cleanUp: (id: string) => void
}

/**
 * When the desktop session ends, the windows are closed one by one before the app is asked to quit. So a closed window
 * is forgotten only after this delay.
 */
const FORGET_DELAY_MS = 500

export function createWindowRegistry<Window>(persistence: Persistence) {
  const windows = new Map<string, Window>()
  /** Windows that were closed within the delay while others were still open. */
  const closedIds = new Set<string>()
  let lastFocusedId: string | undefined
  let isQuitting = false

  function persisted() {
    const ids = persistence.read()
    return Array.isArray(ids) ? ids.filter((id): id is string => typeof id === "string" && id !== "") : []
  }

  function forget(id: string) {
    if (!closedIds.delete(id)) return
    persistence.write(persisted().filter((other) => other !== id))
    persistence.cleanUp(id)
  }

  return {
    persisted,
    isQuitting: () => isQuitting,
    all: () => [...windows].map(([id, window]) => ({ id, window })),
    setQuitting(quitting = true) {
      isQuitting = quitting
      for (const id of closedIds) forget(id)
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
      if (isQuitting || windows.size === 0) return closedIds.clear()
      closedIds.add(id)
      setTimeout(forget, FORGET_DELAY_MS, id)
    }
  }
}
