import { batch } from "solid-js"
import { createState } from "#renderer/kit/state.ts"

export interface ScrollPosition {
  x: number
  y: number
  /** The line in the middle of the view, for texts. */
  line?: number
  /** The file at the top, for a list of files. `x` and `y` are then relative to it. */
  file?: string
}

export type ScrollPositions = Record<string, ScrollPosition>

/** Keeps scroll positions by session key and tab. Writes them with a debounce. */
export function createScrollPersistence(options: {
  debounceMs: number
  getSnapshot: (key: string) => Readonly<ScrollPositions> | undefined
  onFlush: (key: string, positions: ScrollPositions) => void
}) {
  const [unwrittenPositions, update] = createState<Record<string, ScrollPositions>>({})
  const timers = new Map<string, number>()

  const scroll = (key: string, tab: string) => unwrittenPositions[key]?.[tab] ?? options.getSnapshot(key)?.[tab]

  function setScroll(key: string, tab: string, position: ScrollPosition) {
    const previous = scroll(key, tab)
    if (previous && (["x", "y", "line", "file"] as const).every((name) => previous[name] === position[name])) return
    update((draft) => (draft[key] = { ...draft[key], [tab]: { ...position } }))
    clearTimeout(timers.get(key))
    timers.set(
      key,
      window.setTimeout(() => flush(key), options.debounceMs)
    )
  }

  function flush(key: string) {
    const positions = Object.entries(unwrittenPositions[key] ?? {}).map(
      ([tab, position]) => [tab, { ...position }] as const
    )
    batch(() => {
      drop([key])
      if (positions.length > 0) options.onFlush(key, Object.fromEntries(positions))
    })
  }

  const flushAll = () => batch(() => [...timers.keys()].forEach(flush))

  /** Discards the positions of these keys that aren't written yet. */
  function drop(keys: readonly string[]) {
    for (const key of keys) {
      clearTimeout(timers.get(key))
      timers.delete(key)
      update((draft) => delete draft[key])
    }
  }

  return { scroll, setScroll, flushAll, drop }
}
