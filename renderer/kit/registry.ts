import { createSignal, onCleanup } from "solid-js"

/**
 * A reactive list whose entries are removed when the owner that added them is disposed.
 *
 * The entries are kept outside the signal. When a transition ends, the signal takes the value that the new views gave
 * it, which would restore the entries that the cleanups of the old views have removed.
 */
export function createRegistry<Entry>() {
  let entries: readonly Entry[] = []
  const [track, notify] = createSignal(undefined, { equals: false })

  function add(entry: Entry) {
    entries = [...entries, entry]
    notify()
    onCleanup(() => {
      entries = entries.filter((other) => other !== entry)
      notify()
    })
  }

  function list() {
    track()
    return entries
  }

  return [list, add] as const
}
