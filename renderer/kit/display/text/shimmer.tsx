import { createEffect, createMemo, createSignal, onCleanup, untrack } from "solid-js"
import { Dynamic } from "solid-js/web"
import "./shimmer.css"

interface TextShimmerProps {
  text?: string
  active?: boolean
  /** Delays the sweep, so that texts in a row shimmer one after the other. */
  offset?: number
  as?: keyof HTMLElementTagNameMap
  class?: string
}

const SWAP_MS = 220

/** The title of a running task. */
export function TextShimmer(props: TextShimmerProps) {
  const active = createMemo(() => props.active ?? true)
  // The animation continues while the plain colour fades in over it.
  const [running, setRunning] = createSignal(untrack(active))
  createEffect(() => {
    if (active()) return void setRunning(true)
    if (!untrack(running)) return
    const timer = setTimeout(() => setRunning(false), SWAP_MS)
    onCleanup(() => clearTimeout(timer))
  })
  return (
    <Dynamic
      component={props.as ?? "span"}
      data-component="text-shimmer"
      data-active={active()}
      data-run={running()}
      class={props.class}
      aria-label={props.text}
      style={{ "--text-shimmer-swap": `${SWAP_MS}ms`, "--text-shimmer-index": props.offset ?? 0 }}
    >
      {props.text}
    </Dynamic>
  )
}
