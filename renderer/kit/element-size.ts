import { createSignal, onCleanup } from "solid-js"

/**
 * Measures the content box of the element that gets `observe` as its `ref`. The size is zero before layout and while
 * hidden.
 */
export function createElementSize() {
  const [size, setSize] = createSignal({ width: 0, height: 0 })
  const observer = new ResizeObserver((entries) => {
    for (const { contentRect } of entries) setSize({ width: contentRect.width, height: contentRect.height })
  })
  onCleanup(() => observer.disconnect())
  return { size, observe: (element: Element) => observer.observe(element) }
}
