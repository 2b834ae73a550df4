// Drop-down and context menus. The same items serve in both.

import { ContextMenu } from "@kobalte/core/context-menu"
import { DropdownMenu as Base } from "@kobalte/core/dropdown-menu"
import { useMenuContext } from "@kobalte/core/menu"
import { type ComponentProps, createEffect, type JSX, onCleanup, type ParentProps, Show, splitProps } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { afterMenuCloses, handleMenuActionKey, keepFocusFromTrigger } from "#renderer/kit/menu/menu-actions.ts"
import { marked, slot } from "#renderer/kit/part.ts"
import "#renderer/kit/popup/surface.css"
import "./menu.css"

interface Row extends ParentProps {
  /** Shown at the row's end. A single letter chooses the item in a menu with `actionKeys`. */
  shortcut?: string | undefined
  badge?: JSX.Element
}

interface Keys {
  actionKeys?: boolean
  onKeyDown?: (event: KeyboardEvent) => void
}

type ItemProps = ComponentProps<typeof Base.Item<"div">> &
  Row & {
    /** Runs `onSelect` once the menu has gone, for an action that opens a dialog or moves the focus. */
    deferSelect?: boolean
    variant?: "danger"
  }

const rowKeys = ["children", "shortcut", "badge"] as const
const item = { "data-component": "menu-v2-item" }
const content = {
  "data-component": "menu-v2-content",
  // As part of the top layer it stays audible in front of a modal dialog.
  "data-kb-top-layer": "",
  // While the menu fades out, the second half of a double click would choose the item again.
  "on:pointerup": {
    capture: true,
    handleEvent: (event: PointerEvent & { currentTarget: Element }) =>
      event.currentTarget.hasAttribute("data-closed") && event.stopPropagation()
  }
}

// A modal menu would hide the page around it from screen readers, and take the first click beside it.
export const MenuV2 = Object.assign(
  (props: ComponentProps<typeof Base>) => <Base gutter={4} modal={false} {...props} />,
  {
    Trigger: Base.Trigger,
    Portal: Base.Portal,
    Content,
    Item,
    ItemLabel: marked(Base.ItemLabel, slot("menu-v2-item-label")),
    ItemDescription: marked(Base.ItemDescription, slot("menu-v2-item-description")),
    CheckboxItem,
    RadioGroup: Base.RadioGroup,
    RadioItem,
    Group: Base.Group,
    GroupLabel: marked(Base.GroupLabel, slot("menu-v2-group-label")),
    /** A sentence about the menu, no entry of it. */
    Note: (props: ParentProps) => <p data-slot="menu-v2-note">{props.children}</p>,
    Separator: marked(Base.Separator, slot("menu-v2-separator")),
    // Shifted by the menu's padding, so that the first row lines up with its trigger.
    Sub: (props: ComponentProps<typeof Base.Sub>) => <Base.Sub gutter={8} shift={-6} {...props} />,
    SubTrigger,
    SubContent,
    Context: Object.assign((props: ComponentProps<typeof ContextMenu>) => <ContextMenu modal={false} {...props} />, {
      Trigger: ContextMenu.Trigger,
      Portal: ContextMenu.Portal,
      Content: ContextContent
    })
  }
)

function Content(props: Omit<ComponentProps<typeof Base.Content<"div">>, "onKeyDown"> & Keys) {
  const [keys, own, rest] = splitProps(props, ["actionKeys", "onKeyDown"], ["onCloseAutoFocus"])
  function closed(event: Event) {
    own.onCloseAutoFocus?.(event)
    if (event.defaultPrevented) keepFocusFromTrigger(event.target)
  }
  return (
    <Base.Content
      {...content}
      {...rest}
      onCloseAutoFocus={closed}
      onKeyDown={(event: KeyboardEvent) => answerKey(event, keys)}
    />
  )
}

function ContextContent(props: Omit<ComponentProps<typeof ContextMenu.Content<"div">>, "onKeyDown"> & Keys) {
  const [keys, rest] = splitProps(props, ["actionKeys", "onKeyDown"])
  return <ContextMenu.Content {...content} {...rest} onKeyDown={(event: KeyboardEvent) => answerKey(event, keys)} />
}

function answerKey(event: KeyboardEvent, keys: Keys) {
  keys.onKeyDown?.(event)
  if (keys.actionKeys) handleMenuActionKey(event)
}

function Item(props: ItemProps) {
  const [row, own, rest] = splitProps(props, rowKeys, ["deferSelect", "onSelect", "variant"])
  const select = () => (own.deferSelect ? afterMenuCloses(own.onSelect) : own.onSelect?.())
  return (
    <Base.Item {...item} data-variant={own.variant} {...rest} onSelect={select}>
      <ItemBody {...row} />
    </Base.Item>
  )
}

function CheckboxItem(props: ComponentProps<typeof Base.CheckboxItem<"div">> & Row) {
  const [row, rest] = splitProps(props, rowKeys)
  return (
    <Base.CheckboxItem {...item} {...rest}>
      <ItemBody {...row} />
      <Indicator />
    </Base.CheckboxItem>
  )
}

function RadioItem(props: ComponentProps<typeof Base.RadioItem<string, "div">> & Row) {
  const [row, rest] = splitProps(props, rowKeys)
  return (
    <Base.RadioItem {...item} {...rest}>
      <ItemBody {...row} />
      <Indicator />
    </Base.RadioItem>
  )
}

function SubTrigger(props: ComponentProps<typeof Base.SubTrigger<"div">> & Row) {
  const [row, rest] = splitProps(props, rowKeys)
  return (
    <Base.SubTrigger {...item} onPointerLeave={makeCancelable} {...rest}>
      <ItemBody {...row} />
      <Icon data-slot="menu-v2-item-chevron" name="chevron-right" size="small" />
    </Base.SubTrigger>
  )
}

/**
 * A pointer on its way into an open submenu may cross the triggers of others. The library tells itself so by cancelling
 * the event with which it leaves them, which browsers ignore.
 */
function makeCancelable(event: PointerEvent) {
  event.preventDefault = () => void Object.defineProperty(event, "defaultPrevented", { value: true })
}

/**
 * Closes when the menu beside it goes on to another row. To the library, nothing in the top layer is outside.
 * That menu itself has the focus for a moment when the pointer leaves the trigger in one leap.
 */
function SubContent(props: ComponentProps<typeof Base.SubContent<"div">>) {
  const menu = useMenuContext()
  createEffect(() => {
    const [trigger, beside] = [menu.triggerRef(), menu.parentMenuContext()?.contentRef()]
    if (!menu.isOpen() || !beside) return
    const leave = ({ target }: FocusEvent) => target !== trigger && target !== beside && menu.close()
    beside.addEventListener("focusin", leave)
    onCleanup(() => beside.removeEventListener("focusin", leave))
  })
  return <Base.SubContent {...content} {...props} />
}

const ItemBody = (props: Row) => (
  <>
    <span data-slot="menu-v2-item-content">{props.children}</span>
    <Show when={props.shortcut}>
      <span data-slot="menu-v2-item-shortcut">{props.shortcut}</span>
    </Show>
    <Show when={props.badge}>{(badge) => <span data-slot="menu-v2-item-badge">{badge()}</span>}</Show>
  </>
)

/** Always there, so that checking an item changes no width. */
const Indicator = () => (
  <Base.ItemIndicator data-slot="menu-v2-item-indicator" forceMount>
    <Icon name="check" size="small" />
  </Base.ItemIndicator>
)
