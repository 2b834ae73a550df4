import { type Accessor, createEffect, createSignal, on, onCleanup, untrack } from "solid-js"

export const TEXT_RENDER_PACE_MS = 32
/** A backlog of up to this many characters is shown at once. */
export const TEXT_RENDER_IMMEDIATE = 24
const SHORTEST_STEP = 8

/** Evens out a text that arrives in bursts. While it is live, each value begins with the one before. */
export function createPacedValue(getValue: Accessor<string>, live: Accessor<boolean>) {
  const [shown, setShown] = createSignal(untrack(getValue))
  let timer: number | undefined

  function cancel() {
    clearTimeout(timer)
    timer = undefined
  }

  function review() {
    const [text, known] = [getValue(), shown()]
    if (live() && text.length - known.length > TEXT_RENDER_IMMEDIATE && text.startsWith(known)) {
      // A step that waits is left alone, or a steady stream would postpone it for ever.
      timer ??= setTimeout(step, TEXT_RENDER_PACE_MS)
      return
    }
    cancel()
    setShown(text)
  }

  function step() {
    timer = undefined
    setShown((known) => getValue().slice(0, stepEnd(getValue(), known.length)))
    review()
  }

  createEffect(on([getValue, live], review))
  onCleanup(cancel)
  return shown
}

function stepEnd(text: string, shown: number) {
  const end = shown + Math.max(SHORTEST_STEP, Math.ceil((text.length - shown) / 8))
  const splitsPair = (text.codePointAt(end - 1) ?? 0) > 0xffff
  return splitsPair ? end + 1 : end
}
