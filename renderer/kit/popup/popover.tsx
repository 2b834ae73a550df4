import { Popover as Base, type PopoverRootProps, usePopoverContext } from "@kobalte/core/popover"
import {
  createEffect,
  createSignal,
  type JSX,
  onCleanup,
  type ParentProps,
  Show,
  splitProps,
  type ValidComponent
} from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { findControls } from "#renderer/kit/keyboard-focus.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { slot, withAttributes } from "#renderer/kit/part.ts"
import "./surface.css"
import "./popover.css"

/** The bare components, for popovers with a layout of their own. */
export const BarePopover = Object.assign((props: PopoverRootProps) => <Base gutter={4} {...props} />, {
  Trigger: Base.Trigger,
  Anchor: Base.Anchor,
  Portal,
  Content: withAttributes(Base.Content, { "data-component": "popover-v2-content" }),
  Title: withAttributes(Base.Title, slot("popover-title"))
})

/**
 * Renders the panel at the end of the page. Tab still leads from it to the control after the trigger, and Shift+Tab to
 * the trigger.
 */
function Portal(props: ParentProps) {
  const { triggerRef } = usePopoverContext()

  function leaveByTab(event: Event) {
    const { currentTarget: panel, target } = event
    if (!(event instanceof KeyboardEvent && panel instanceof HTMLElement && target instanceof Element)) return
    if (event.key !== "Tab" || isComposing(event)) return
    const direction = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
    if (findControls(panel).some((control) => target.compareDocumentPosition(control) & direction)) return
    triggerRef()?.focus()
    if (event.shiftKey) return event.preventDefault()
    // The browser now moves the focus on. After the last control of the page, it would come back to the panel.
    panel.inert = true
    setTimeout(() => (panel.inert = false))
  }

  return (
    <Base.Portal ref={(element: Element) => element.addEventListener("keydown", leaveByTab)}>
      {props.children}
    </Base.Portal>
  )
}

interface PopoverProps extends PopoverRootProps {
  trigger: JSX.Element
  triggerAs?: ValidComponent
  triggerProps?: Record<string, unknown>
  /** A popover with a title also has a close button. */
  title?: JSX.Element
  description?: JSX.Element
  class?: string
  style?: JSX.CSSProperties
  /** False renders the panel in place, instead of in a portal. */
  portal?: boolean
}

/**
 * A complete panel beside its trigger. Without a title, it has the accessible name of the trigger. Escape returns the
 * focus to the trigger, but a press or focus outside does not.
 */
export function Popover(props: PopoverProps) {
  const [, , root] = splitProps(
    props,
    ["trigger", "triggerAs", "triggerProps", "title", "description", "class", "style", "portal", "children"],
    ["open", "defaultOpen", "onOpenChange"]
  )
  const { t } = useI18n()
  const [ownOpen, setOwnOpen] = createSignal<boolean>()
  const open = () => props.open ?? ownOpen() ?? props.defaultOpen ?? false
  let hasInteractedOutside = false

  function triggerLabel() {
    const label = props.triggerProps?.["aria-label"]
    return typeof label === "string" ? label : undefined
  }

  function requestOpen(next: boolean) {
    if (next) hasInteractedOutside = false
    props.onOpenChange?.(next)
    setOwnOpen(next)
  }

  // Runs in the capture phase, or Escape would also stop the answer or close what lies below.
  function closeOnEscape(event: KeyboardEvent) {
    if (event.key !== "Escape") return
    if (event.target instanceof Element && event.target.closest('[data-component="menu-v2-content"]')) return
    event.stopPropagation()
    if (isComposing(event)) return
    event.preventDefault()
    requestOpen(false)
  }

  createEffect(() => {
    if (!open()) return
    window.addEventListener("keydown", closeOnEscape, true)
    onCleanup(() => window.removeEventListener("keydown", closeOnEscape, true))
  })

  const Panel = () => (
    <Base.Content
      data-component="popover-content"
      aria-label={props.title ? undefined : triggerLabel()}
      class={props.class}
      style={props.style ?? {}}
      onInteractOutside={() => (hasInteractedOutside = true)}
      onCloseAutoFocus={(event) => hasInteractedOutside && event.preventDefault()}
    >
      <Show when={props.title}>
        {(title) => (
          <div data-slot="popover-header">
            <BarePopover.Title>{title()}</BarePopover.Title>
            <Base.CloseButton
              as={IconButton}
              data-slot="popover-close-button"
              icon="close"
              size="small"
              variant="ghost"
              aria-label={t("ui.common.close")}
            />
          </div>
        )}
      </Show>
      <Show when={props.description}>
        {(text) => <Base.Description data-slot="popover-description">{text()}</Base.Description>}
      </Show>
      <div data-slot="popover-body">{props.children}</div>
    </Base.Content>
  )

  return (
    <BarePopover {...root} open={open()} onOpenChange={requestOpen}>
      <Base.Trigger as={props.triggerAs ?? "div"} data-slot="popover-trigger" {...props.triggerProps}>
        {props.trigger}
      </Base.Trigger>
      <Show when={props.portal !== false} fallback={<Panel />}>
        <Portal>
          <Panel />
        </Portal>
      </Show>
    </BarePopover>
  )
}
