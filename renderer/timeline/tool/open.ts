// Whether a card is open, and when its details are built.

import { type Accessor, createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"

export interface OpenStateProps {
  defaultOpen?: boolean | undefined
  /** When given, the caller owns the state. */
  open?: boolean | undefined
  onOpenChange?: ((open: boolean) => void) | undefined
}

export function createOpenState(props: OpenStateProps) {
  const [own, setOwn] = createSignal(untrack(() => props.defaultOpen ?? false))
  const open = createMemo(() => props.open ?? own())
  function setOpen(next: boolean) {
    if (props.open === undefined) setOwn(next)
    props.onOpenChange?.(next)
  }
  return [open, setOpen] as const
}

/**
 * True from the frame after an opening, so that the click is answered before heavy details are built. What starts open
 * is ready at once: a row that scrolls back into the list must have the height that it had.
 */
export function createDeferredOpen(open: Accessor<boolean>) {
  const [ready, setReady] = createSignal(untrack(open))
  createEffect(
    on(open, (isOpen) => {
      if (!isOpen) return void setReady(false)
      const frame = requestAnimationFrame(() => setReady(true))
      onCleanup(() => cancelAnimationFrame(frame))
    })
  )
  return ready
}
