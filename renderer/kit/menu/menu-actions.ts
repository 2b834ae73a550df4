// Chooses menu items by letter, and delays actions until the menu has closed.

import { menuTrigger } from "#renderer/kit/dialog/opener.ts"
import { isComposing, latinKey } from "#renderer/kit/keyboard.ts"

/** Runs `select` in a task after the open menus were removed from the page, so that it can move the focus. */
export function afterMenuCloses(select: (() => void) | undefined) {
  if (!select) return
  // Only menus that a trigger has opened: with one that is always in the page, no action would ever run.
  const menus = [...document.querySelectorAll('[data-popper-positioner] > [role="menu"]')]
  let done = false
  const check = () => {
    if (done || menus.some((menu) => menu.isConnected)) return
    done = true
    observer.disconnect()
    setTimeout(select)
  }
  const observer = new MutationObserver(check)
  observer.observe(document.body, { childList: true, subtree: true })
  queueMicrotask(check)
}

/** Chooses the first enabled item of this menu, not of its submenus, whose shortcut is the pressed key. */
export function handleMenuActionKey(event: KeyboardEvent) {
  if (event.defaultPrevented || event.repeat || isComposing(event)) return
  if (event.ctrlKey || event.metaKey || event.altKey) return
  const menu = event.target instanceof Element ? event.target.closest('[role="menu"]') : null
  if (!menu || menu !== event.currentTarget) return
  const item = [...menu.querySelectorAll('[role="menuitem"]:not([data-disabled])')].find(
    (item) =>
      item.closest('[role="menu"]') === menu &&
      item.querySelector('[data-slot="menu-v2-item-shortcut"]')?.textContent.toLowerCase() === latinKey(event)
  )
  if (!item) return
  event.preventDefault()
  event.stopPropagation()
  item.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }))
}

/**
 * The headless drop-down focuses its trigger on closing even if that was prevented, which would take the focus from a
 * new dialog. So the trigger is inert for that moment.
 */
export function keepFocusFromTrigger(menu: EventTarget | null) {
  const trigger = menu instanceof Element ? menuTrigger(menu) : null
  if (!trigger || trigger.inert) return
  trigger.inert = true
  queueMicrotask(() => (trigger.inert = false))
}
