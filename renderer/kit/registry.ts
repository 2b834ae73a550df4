import { createSignal, onCleanup } from "solid-js"

/**
 * A reactive list whose entries last as long as the owner that added them.
 *
 * The list stands outside its signal. When a transition ends, the signal gets the value that the new views gave it,
 * which would undo what the cleanups of the old views have just taken out.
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
