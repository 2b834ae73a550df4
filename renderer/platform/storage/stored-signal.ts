import { createSignal, getOwner, onCleanup } from "solid-js"
import { readLocal, removeLocal, writeLocal } from "#renderer/platform/storage/local.ts"

const WRITE_DELAY_MS = 150

/**
 * A small value in local storage, which all windows share. `check` returns the default for a missing or invalid value.
 */
export function createStoredSignal<Value>(key: string, check: (value: unknown) => Value) {
  const read = () => check(readLocal(key))
  const [value, setValue] = createSignal(read())
  const lifetime = new AbortController()
  let timer: number | undefined
  let latest: Value | undefined

  /** A drag sets the value many times, but the other windows lay out their pages only once. */
  function store(next: Value) {
    setValue(() => check(next))
    latest = next
    clearTimeout(timer)
    timer = window.setTimeout(write, WRITE_DELAY_MS)
  }

  function write() {
    if (timer === undefined) return
    clearTimeout(timer)
    timer = undefined
    if (latest === undefined) removeLocal(key)
    else writeLocal(key, latest)
  }

  // The key is null when the whole storage was cleared.
  addEventListener("storage", (event) => (event.key ?? key) === key && setValue(read), lifetime)
  addEventListener("pagehide", write, lifetime)
  if (getOwner())
    onCleanup(() => {
      write()
      lifetime.abort()
    })

  return [value, store] as const
}
