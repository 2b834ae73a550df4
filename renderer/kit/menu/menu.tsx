// Drop-down and context menus. Both use the same items.

import { ContextMenu } from "@kobalte/core/context-menu"
import { DropdownMenu as Base } from "@kobalte/core/dropdown-menu"
import { useMenuContext } from "@kobalte/core/menu"
import { type ComponentProps, createEffect, type JSX, onCleanup, type ParentProps, Show, splitProps } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { afterMenuCloses, handleMenuActionKey, keepFocusFromTrigger } from "#renderer/kit/menu/menu-actions.ts"
import { slot, withAttributes } from "#renderer/kit/part.ts"
import "#renderer/kit/popup/surface.css"
import "./menu.css"

interface RowProps extends ParentProps {
  /** Shown at the end of the row. In a menu with `actionKeys`, a single letter also chooses the item. */
  shortcut?: string | undefined
  badge?: JSX.Element
}

interface KeyProps {
  actionKeys?: boolean
  onKeyDown?: (event: KeyboardEvent) => void
}

type ItemProps = ComponentProps<typeof Base.Item<"div">> &
  RowProps & {
    /** Runs `onSelect` after the menu has closed, for actions that open a dialog or move the focus. */
    deferSelect?: boolean
    variant?: "danger"
  }

const rowKeys = ["children", "shortcut", "badge"] as const
const itemAttributes = { "data-component": "menu-v2-item" }
const contentAttributes = {
  "data-component": "menu-v2-content",
  // Marked as part of the top layer, a modal dialog doesn't hide it from screen readers.
  "data-kb-top-layer": "",
  // The window would open its own menu above this one.
  "on:contextmenu": (event: Event) => event.preventDefault(),
  // While the menu fades out, the second click of a double click would choose the item again.
  "on:pointerup": {
    capture: true,
    handleEvent: (event: PointerEvent & { currentTarget: Element }) =>
      event.currentTarget.hasAttribute("data-closed") && event.stopPropagation()
  }
}

// A modal menu would hide the rest of the page from screen readers, and swallow the first click outside.
export const Menu = Object.assign(
  (props: ComponentProps<typeof Base>) => <Base gutter={4} modal={false} {...props} />,
  {
    Trigger: Base.Trigger,
    Portal: Base.Portal,
    Content,
    Item,
    ItemLabel: withAttributes(Base.ItemLabel, slot("menu-v2-item-label")),
    ItemDescription: withAttributes(Base.ItemDescription, slot("menu-v2-item-description")),
    CheckboxItem,
    RadioGroup: Base.RadioGroup,
    RadioItem,
    Group: Base.Group,
    GroupLabel: withAttributes(Base.GroupLabel, slot("menu-v2-group-label")),
    /** A sentence about the menu, which is not an item. */
    Note: (props: ParentProps) => <p data-slot="menu-v2-note">{props.children}</p>,
    Separator: withAttributes(Base.Separator, slot("menu-v2-separator")),
    // Shifted by the menu's padding, so that the first row is aligned with its trigger.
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

function Content(props: Omit<ComponentProps<typeof Base.Content<"div">>, "onKeyDown"> & KeyProps) {
  const [keys, own, rest] = splitProps(props, ["actionKeys", "onKeyDown"], ["onCloseAutoFocus"])
  function onCloseFocus(event: Event) {
    own.onCloseAutoFocus?.(event)
    if (event.defaultPrevented) keepFocusFromTrigger(event.target)
  }
  return (
    <Base.Content
      {...contentAttributes}
      {...rest}
      onCloseAutoFocus={onCloseFocus}
      onKeyDown={(event: KeyboardEvent) => handleKey(event, keys)}
    />
  )
}

function ContextContent(props: Omit<ComponentProps<typeof ContextMenu.Content<"div">>, "onKeyDown"> & KeyProps) {
  const [keys, rest] = splitProps(props, ["actionKeys", "onKeyDown"])
  return (
    <ContextMenu.Content
      {...contentAttributes}
      {...rest}
      onKeyDown={(event: KeyboardEvent) => handleKey(event, keys)}
    />
  )
}

function handleKey(event: KeyboardEvent, keys: KeyProps) {
  keys.onKeyDown?.(event)
  if (keys.actionKeys) handleMenuActionKey(event)
}

function Item(props: ItemProps) {
  const [row, own, rest] = splitProps(props, rowKeys, ["deferSelect", "onSelect", "variant"])
  const select = () => (own.deferSelect ? afterMenuCloses(own.onSelect) : own.onSelect?.())
  return (
    <Base.Item {...itemAttributes} data-variant={own.variant} {...rest} onSelect={select}>
      <ItemBody {...row} />
    </Base.Item>
  )
}

function CheckboxItem(props: ComponentProps<typeof Base.CheckboxItem<"div">> & RowProps) {
  const [row, rest] = splitProps(props, rowKeys)
  return (
    <Base.CheckboxItem {...itemAttributes} {...rest}>
      <ItemBody {...row} />
      <Indicator />
    </Base.CheckboxItem>
  )
}

function RadioItem(props: ComponentProps<typeof Base.RadioItem<string, "div">> & RowProps) {
  const [row, rest] = splitProps(props, rowKeys)
  return (
    <Base.RadioItem {...itemAttributes} {...rest}>
      <ItemBody {...row} />
      <Indicator />
    </Base.RadioItem>
  )
}

function SubTrigger(props: ComponentProps<typeof Base.SubTrigger<"div">> & RowProps) {
  const [row, rest] = splitProps(props, rowKeys)
  return (
    <Base.SubTrigger {...itemAttributes} onPointerLeave={makeCancelable} {...rest}>
      <ItemBody {...row} />
      <Icon data-slot="menu-v2-item-chevron" name="chevron-right" size="small" />
    </Base.SubTrigger>
  )
}

/**
 * A pointer on its way into an open submenu may cross the triggers of others. The library marks that by cancelling the
 * pointerleave event, but browsers ignore preventDefault() for it. This makes `defaultPrevented` true all the same.
 */
function makeCancelable(event: PointerEvent) {
  event.preventDefault = () => void Object.defineProperty(event, "defaultPrevented", { value: true })
}

/**
 * Closes the submenu when the focus moves to another row of the parent menu, because the library treats nothing in the
 * top layer as outside. The parent menu itself has the focus briefly when the pointer leaves the trigger in a single
 * event.
 */
function SubContent(props: ComponentProps<typeof Base.SubContent<"div">>) {
  const menu = useMenuContext()
  createEffect(() => {
    const trigger = menu.triggerRef()
    const parentContent = menu.parentMenuContext()?.contentRef()
    if (!menu.isOpen() || !parentContent) return
    const closeOnFocus = ({ target }: FocusEvent) => target !== trigger && target !== parentContent && menu.close()
    parentContent.addEventListener("focusin", closeOnFocus)
    onCleanup(() => parentContent.removeEventListener("focusin", closeOnFocus))
  })
  return <Base.SubContent {...contentAttributes} {...props} />
}

const ItemBody = (props: RowProps) => (
  <>
    <span data-slot="menu-v2-item-content">{props.children}</span>
    <Show when={props.shortcut}>
      <span data-slot="menu-v2-item-shortcut">{props.shortcut}</span>
    </Show>
    <Show when={props.badge}>{(badge) => <span data-slot="menu-v2-item-badge">{badge()}</span>}</Show>
  </>
)

/** Always rendered, so that checking an item doesn't change its width. */
const Indicator = () => (
  <Base.ItemIndicator data-slot="menu-v2-item-indicator" forceMount>
    <Icon name="check" size="small" />
  </Base.ItemIndicator>
)
