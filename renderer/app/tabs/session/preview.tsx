// Shows the project and the path of a session after the pointer has rested on its tab.

import { Popper } from "@kobalte/core/popper"
import { type Accessor, createEffect, createMemo, createSignal, onCleanup, Show } from "solid-js"
import { Portal } from "solid-js/web"
import "./preview.css"

/**
 * In milliseconds, like the window below.
 */
const OPEN_DELAY = 2000
/** For this time after a card was closed, the next one opens without a delay. */
const SKIP_WINDOW = 500

/**
 * Shared by the previews of all tabs, so that closing one card affects the delay of the next. The
 * initial 0 lies far in the past, so the first card gets the full delay.
 */
let lastClosedAt = 0

export interface TabPreviewData {
  projectName: string
  title: string
  path: string
  serverName: string | undefined
}

export function TabPreviewPopover(props: { trigger: HTMLElement | undefined; blocked: boolean; data: TabPreviewData }) {
  // The memo passes on only real changes of the flag. Otherwise, a change of one of its inputs
  // could restart the effect below and close an open card.
  const blocked = createMemo(() => props.blocked)
  // Blocking removes the target, which closes the card and drops the listeners. After unblocking,
  // the pointer has to enter the tab again.
  const open = createRestingPointer(() => (blocked() ? undefined : props.trigger))
  const [card, setCard] = createSignal<HTMLElement>()
  return (
    <Show when={open()}>
      <Portal>
        <Popper anchorRef={() => props.trigger} contentRef={card} placement="bottom-start" gutter={6}>
          <Popper.Positioner>
            <div ref={setCard} role="tooltip" data-component="tab-preview">
              <span data-slot="tab-preview-project">{props.data.projectName}</span>
              <strong>{props.data.title}</strong>
              <span data-slot="tab-preview-path">{props.data.path}</span>
              <Show when={props.data.serverName}>{(name) => <span data-slot="tab-preview-server">{name()}</span>}</Show>
            </div>
          </Popper.Positioner>
        </Popper>
      </Portal>
    </Show>
  )
}

function createRestingPointer(target: Accessor<HTMLElement | undefined>) {
  const [resting, setResting] = createSignal(false)
  let timer: number | undefined

  function enter({ pointerType, buttons }: PointerEvent) {
    if (pointerType === "touch" || buttons) return
    // If a card closed 300 ms ago, the delay is 0. After 600 ms it is 2000 again.
    timer = setTimeout(() => setResting(true), Date.now() - lastClosedAt < SKIP_WINDOW ? 0 : OPEN_DELAY)
  }

  function leave() {
    clearTimeout(timer)
    // Only a visible card starts the short window, not a pointer that merely passed over the tab.
    if (resting()) lastClosedAt = Date.now()
    setResting(false)
  }

  createEffect(() => {
    // Serves as the options of the listeners through its `signal` property, so one abort removes
    // all three.
    const listeners = new AbortController()
    target()?.addEventListener("pointerenter", enter, listeners)
    target()?.addEventListener("pointerleave", leave, listeners)
    target()?.addEventListener("pointerdown", leave, listeners)
    onCleanup(() => {
      listeners.abort()
      // Also cancels a pending timer, which would otherwise open a card for a tab that is gone or
      // blocked.
      leave()
    })
  })
  return resting
}
