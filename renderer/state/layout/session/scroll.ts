import { batch } from "solid-js"
import { createState } from "#renderer/kit/state.ts"

export interface ScrollPosition {
  x: number
  y: number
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

  function setScroll(key: string, tab: string, { x, y }: ScrollPosition) {
    const known = scroll(key, tab)
    if (known?.x === x && known.y === y) return
    update((draft) => (draft[key] = { ...draft[key], [tab]: { x, y } }))
    clearTimeout(timers.get(key))
    timers.set(
      key,
      window.setTimeout(() => flush(key), options.debounceMs)
    )
  }

  function flush(key: string) {
    const positions = Object.entries(unwritten[key] ?? {}).map(([tab, { x, y }]) => [tab, { x, y }] as const)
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
