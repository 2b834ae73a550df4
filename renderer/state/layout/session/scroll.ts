import { batch } from "solid-js"
import { createState } from "#renderer/kit/state.ts"

export interface ScrollPosition {
  x: number
  y: number
  /** In a text, the line in the middle of the view. */
  line?: number
  /** In a list of files, the one at the top; the other two are then counted from there. */
  file?: string
}

export type ScrollPositions = Record<string, ScrollPosition>

/** Keeps scroll positions by session key and tab, and writes them only when the scrolling pauses. */
export function createScrollPersistence(options: {
  debounceMs: number
  getSnapshot: (key: string) => Readonly<ScrollPositions> | undefined
  onFlush: (key: string, positions: ScrollPositions) => void
}) {
  const [unwritten, update] = createState<Record<string, ScrollPositions>>({})
  const timers = new Map<string, number>()

  const scroll = (key: string, tab: string) => unwritten[key]?.[tab] ?? options.getSnapshot(key)?.[tab]

  function setScroll(key: string, tab: string, position: ScrollPosition) {
    const known = scroll(key, tab)
    if (known && (["x", "y", "line", "file"] as const).every((name) => known[name] === position[name])) return
    update((draft) => (draft[key] = { ...draft[key], [tab]: { ...position } }))
    clearTimeout(timers.get(key))
    timers.set(
      key,
      window.setTimeout(() => flush(key), options.debounceMs)
    )
  }

  function flush(key: string) {
    const positions = Object.entries(unwritten[key] ?? {}).map(([tab, position]) => [tab, { ...position }] as const)
    batch(() => {
      drop([key])
      if (positions.length > 0) options.onFlush(key, Object.fromEntries(positions))
    })
  }

  const flushAll = () => batch(() => [...timers.keys()].forEach(flush))

  /** Nothing of these keys is written any more. */
  function drop(keys: readonly string[]) {
    for (const key of keys) {
      clearTimeout(timers.get(key))
      timers.delete(key)
      update((draft) => delete draft[key])
    }
  }

  return { scroll, setScroll, flushAll, drop }
}
