// Tracks the position of each toast in the pile, and whether the pile is spread.

import { createComputed, createSignal, on, onCleanup } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { type Toast, toasts } from "#renderer/kit/toast/toast.ts"

export type ToastPile = ReturnType<typeof createToastPile>

const gap = 12
const leavingMs = 200

export function createToastPile() {
  const [drawn, setDrawn] = createSignal<readonly Toast[]>([])
  const [heights, updateHeights] = createState<Record<number, number>>({})
  const [expanded, setExpanded] = createSignal(false)
  let list: HTMLElement | undefined

  const review = () => setExpanded(toasts().length > 0 && Boolean(list?.matches(":hover, :has(:focus-visible)")))

  createComputed(
    on(toasts, (open, before = []) => {
      setDrawn((shown) => [...open.filter((toast) => !shown.includes(toast)), ...shown])
      for (const gone of before.filter((toast) => !open.includes(toast))) setTimeout(remove, leavingMs, gone)
    })
  )

  function remove(gone: Toast) {
    setDrawn((shown) => shown.filter((toast) => toast !== gone))
    // Removing an element under the pointer, or with the focus, fires no event.
    review()
  }

  const heightOf = (toast: Toast | undefined) => (toast && heights[toast.id]) ?? 0

  return {
    drawn,
    expanded,
    frontHeight: () => heightOf(toasts()[0]),
    attach(element: HTMLElement) {
      list = element
      for (const type of ["pointerenter", "pointerleave", "focusin", "focusout"]) element.addEventListener(type, review)
    },
    /** Measures the toast until the calling component is disposed. */
    measure(toast: Toast, element: HTMLElement) {
      const observer = new ResizeObserver(() => note())
      const note = () => updateHeights((draft) => (draft[toast.id] = element.offsetHeight))
      note()
      observer.observe(element)
      onCleanup(() => {
        observer.disconnect()
        updateHeights((draft) => delete draft[toast.id])
      })
    },
    /** Returns how many toasts are in front of this one, and their total height when the pile is spread. */
    place(toast: Toast) {
      const index = toasts().indexOf(toast)
      const inFront = toasts().slice(0, index)
      return index < 0 ? undefined : { index, offset: inFront.reduce((sum, each) => sum + heightOf(each) + gap, 0) }
    }
  }
}
