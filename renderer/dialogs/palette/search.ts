/*
 * Turns a changing text and an asynchronous `find` into reactive items with a pending and a failed
 * state. Each new text aborts the request before it, and an answer is stored only while its own
 * request is current. The stored answer carries its text, so `pending` is a plain comparison with
 * the current one.
 */
import { type Accessor, createComputed, createSignal, on, onCleanup } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"

type Find<Item> = (text: string, signal: AbortSignal) => Promise<readonly Item[]>

/** Searches for the text that stands in the field, and for no other. The last answer stays until the next is there. */
export function createSearch<Item>(text: Accessor<string>, find: Find<Item>, delayMs = 0) {
  const [answer, setAnswer] = createSignal({ text: "", items: [] as readonly Item[], failed: false })

  async function search(text: string, signal: AbortSignal) {
    if (delayMs) await sleep(delayMs, signal)
    // Ends a search that was replaced during the delay, before `find` is called.
    if (signal.aborted) return
    try {
      const items = await find(text, signal)
      if (!signal.aborted) setAnswer({ text, items, failed: false })
    } catch (error) {
      if (signal.aborted) return
      console.warn("A search of the palette failed", error)
      setAnswer({ text, items: [], failed: true })
    }
  }

  createComputed(
    on(text, (text) => {
      // An empty text is answered at once with no items, so it is never pending.
      if (!text) return void setAnswer({ text, items: [], failed: false })
      const typing = new AbortController()
      onCleanup(() => typing.abort())
      void search(text, typing.signal)
    })
  )

  return { items: () => answer().items, failed: () => answer().failed, pending: () => answer().text !== text() }
}
