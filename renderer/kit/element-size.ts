import { createSignal, onCleanup } from "solid-js"

/** The content box of the element with `observe` as its `ref`. Zero before layout and while hidden. */
export function createElementSize() {
  const [size, setSize] = createSignal({ width: 0, height: 0 })
  const observer = new ResizeObserver((entries) => {
    for (const { contentRect } of entries) setSize({ width: contentRect.width, height: contentRect.height })
  })
  onCleanup(() => observer.disconnect())
  return { size, observe: (element: Element) => observer.observe(element) }
}
