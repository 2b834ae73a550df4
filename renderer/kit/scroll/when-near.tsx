import { createSignal, onCleanup, onMount, type ParentProps, Show } from "solid-js"
import { scrollParent } from "#renderer/kit/scroll/parent.ts"

const PASSING_MS = 50

/**
 * Renders its children once they have been near the screen for a moment, so not while the user scrolls past. Until then,
 * it is as high as they are expected to be, in pixels.
 */
export function WhenNear(props: ParentProps<{ height: number }>) {
  const [isNear, setNear] = createSignal(false)
  let placeholder!: HTMLDivElement
  let timer: number | undefined
  function handleIntersection(entries: IntersectionObserverEntry[]) {
    clearTimeout(timer)
    if (entries.at(-1)?.isIntersecting) timer = window.setTimeout(() => setNear(true), PASSING_MS)
  }
  onMount(() => {
    const observer = new IntersectionObserver(handleIntersection, {
      root: scrollParent(placeholder) ?? null,
      rootMargin: "100% 0px"
    })
    observer.observe(placeholder)
    onCleanup(() => {
      observer.disconnect()
      clearTimeout(timer)
    })
  })
  return (
    <Show when={isNear()} fallback={<div ref={placeholder} style={{ height: `${props.height}px` }} />}>
      {props.children}
    </Show>
  )
}
