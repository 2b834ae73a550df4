/*
 * Shows a tooltip for the control inside a wrapper element, and creates the Kobalte tooltip only
 * once the control is approached or the tooltip is forced open. The wrapper itself serves as
 * Kobalte's trigger: its behaviour is spread onto the existing element, whose ref then connects
 * the local state. Kobalte's hover requests and the local keyboard timer both pass through
 * `requestOpen`, which refuses to open while the control is blocked. A press, an activating key,
 * Escape or an expanded menu sets that block.
 */
import { Tooltip as Base, type TooltipRootProps } from "@kobalte/core/tooltip"
import { createMemo, createSignal, type JSX, onCleanup, Show, splitProps } from "solid-js"
import { spread } from "solid-js/web"
import "./surface.css"
import "./tooltip.css"

/**
 * The omitted props are controlled here: the tooltip closes without delay, and its open state
 * comes from the local state or `forceOpen`.
 */
export interface TooltipProps extends Omit<TooltipRootProps, "open" | "onOpenChange" | "closeDelay"> {
  value: JSX.Element
  /** Renders the children without a tooltip. */
  inactive?: boolean | undefined
  /**
   * Keeps the tooltip open whatever pointer and focus do. Requests to open or close are dropped
   * meanwhile.
   */
  forceOpen?: boolean | undefined
  /** The class of the element around the children. */
  class?: string | undefined
  contentClass?: string | undefined
  contentStyle?: JSX.CSSProperties | undefined
  portalMount?: Element | undefined
}

const openDelayMs = 400

/**
 * An inactive tooltip has no wrapper element either, so `class` has no effect then.
 */
export const Tooltip = (props: TooltipProps) => (
  <Show when={!props.inactive} fallback={props.children}>
    <ActiveTooltip {...props} />
  </Show>
)

export function TooltipKeybind(props: Omit<TooltipProps, "value"> & { title: JSX.Element; keybind: string }) {
  const [own, rest] = splitProps(props, ["title", "keybind"])
  return (
    <Tooltip
      {...rest}
      value={
        <div data-slot="tooltip-keybind">
          <span>{own.title}</span>
          <span data-slot="tooltip-keybind-key">{own.keybind}</span>
        </div>
      }
    />
  )
}

function ActiveTooltip(props: TooltipProps) {
  // What remains in `root` goes to Kobalte's root, so props that are meant for this component must
  // be listed here.
  const [own, root] = splitProps(props, [
    "value",
    "children",
    "inactive",
    "forceOpen",
    "class",
    "contentClass",
    "contentStyle",
    "portalMount"
  ])
  const state = createTooltipState(() => props.openDelay ?? openDelayMs)
  // Created on the first hover or focus: most tooltips are never shown, and creating one costs more than its control.
  const [approached, setApproached] = createSignal(false)
  // Once true, it stays true. A tooltip that was created by `forceOpen` is therefore kept when
  // that ends, instead of being created again on the next hover.
  const isWanted = createMemo((was) => was || approached() || own.forceOpen)
  let trigger!: HTMLDivElement

  // Stands in for the element that Kobalte would render. It puts the attributes, listeners and ref
  // on the wrapper and renders nothing. The last argument skips the children, so the control
  // inside is left alone.
  function AdoptedTrigger(behaviour: object) {
    spread(trigger, behaviour, false, true)
    return undefined
  }

  // The order of the props matters: callers can override those before `root`, but not those after
  // it.
  const Popup = () => (
    <Base
      gutter={4}
      openDelay={openDelayMs}
      ignoreSafeArea
      {...root}
      closeDelay={0}
      open={own.forceOpen || state.open()}
      onOpenChange={(open) => own.forceOpen || state.requestOpen(open)}
    >
      <Base.Trigger as={AdoptedTrigger} ref={state.attach} />
      <Base.Portal mount={own.portalMount ?? document.body}>
        <Base.Content
          data-component="tooltip-v2"
          data-slot="tooltip-content"
          data-placement={props.placement}
          data-force-open={own.forceOpen}
          data-theme={state.theme()}
          class={own.contentClass}
          style={own.contentStyle ?? {}}
          onEscapeKeyDown={state.block}
          onPointerDownOutside={(event) => event.preventDefault()}
        >
          {own.value}
        </Base.Content>
      </Base.Portal>
    </Base>
  )

  // The control is outside the inner `Show`, so creating the popup doesn't create the control
  // again. Focus events don't bubble, which is why the one from the control is caught in the
  // capture phase.
  return (
    <div
      ref={trigger}
      data-component="tooltip-v2-trigger"
      data-slot="tooltip-trigger"
      class={own.class}
      // Both events precede those that open a tooltip.
      on:pointerover={() => setApproached(true)}
      on:focus={{ capture: true, handleEvent: () => setApproached(true) }}
    >
      {own.children}
      <Show when={isWanted()}>
        <Popup />
      </Show>
    </div>
  )
}

/** Hides the tooltip when the control is used or opens a menu, until pointer and focus have both left the control. */
function createTooltipState(delayMs: () => number) {
  const [open, setOpen] = createSignal(false)
  let trigger: HTMLElement | undefined
  let blocked = false
  let focusTimer: number | undefined

  // Searches only inside the wrapper, so such attributes on the wrapper itself don't count as an
  // open menu.
  const expanded = () => trigger?.querySelector('[aria-expanded="true"], [data-expanded]')
  const focused = () => trigger?.contains(document.activeElement)

  // Each request replaces a pending keyboard opening, so a tooltip that was just closed can't be
  // reopened by an old timer.
  function requestOpen(next: boolean) {
    clearTimeout(focusTimer)
    setOpen(next && !blocked)
  }

  function block() {
    blocked = true
    requestOpen(false)
  }

  // Example: a menu closes and returns the focus to its button. Nothing is expanded, but the focus
  // is inside, so the block outlasts the pointer leaving.
  function updateBlocked() {
    if (expanded()) block()
    else if (!trigger?.matches(":hover") && !focused()) blocked = false
  }

  // The headless trigger notices only its own focus, not its children's. Text fields always match :focus-visible.
  function showForKeyboard({ target }: FocusEvent) {
    if (!(target instanceof Element) || !target.matches(":focus-visible:not(:read-write)")) return
    clearTimeout(focusTimer)
    focusTimer = setTimeout(() => requestOpen(true), delayMs())
  }

  // A menu can open or close without an event on the wrapper, for example from code, so the
  // attributes are watched.
  const observer = new MutationObserver(updateBlocked)
  onCleanup(() => {
    observer.disconnect()
    clearTimeout(focusTimer)
  })

  function attach(element: HTMLElement) {
    trigger = element
    // Covers a menu that is already open when the tooltip is created.
    updateBlocked()
    observer.observe(element, { subtree: true, childList: true, attributeFilter: ["aria-expanded", "data-expanded"] })
    // Capturing sees the press even if the control stops it from bubbling.
    element.addEventListener("pointerdown", block, true)
    element.addEventListener("keydown", ({ key }) => (key === "Enter" || key === " ") && block(), true)
    element.addEventListener("focusin", showForKeyboard)
    element.addEventListener("focusout", () => {
      if (!element.matches(":hover")) requestOpen(false)
      // During `focusout`, the next element doesn't have the focus yet. A frame later, `focused`
      // gives the settled answer.
      requestAnimationFrame(updateBlocked)
    })
    element.addEventListener("pointerleave", () => {
      // The counterpart of `focusout`: the tooltip stays while either pointer or focus remains.
      if (!focused()) requestOpen(false)
      updateBlocked()
    })
  }

  /** The tooltip is rendered in a portal, outside the region of the page whose theme it needs. */
  const theme = () => trigger?.closest("[data-theme]:not(:root)")?.getAttribute("data-theme")

  return { open, requestOpen, block, attach, theme }
}
