// Which keys scroll, and which of several nested scroll areas they move.

import { isComposing } from "#renderer/kit/keyboard.ts"

export type ScrollKey = "page-down" | "page-up" | "home" | "end" | "up" | "down"

const scrollKeys: Record<string, ScrollKey> = {
  PageDown: "page-down",
  PageUp: "page-up",
  Home: "home",
  End: "end",
  ArrowUp: "up",
  ArrowDown: "down",
  " ": "page-down"
}

export function scrollKey(event: KeyboardEvent): ScrollKey | undefined {
  if (event.altKey || event.ctrlKey || event.metaKey || isComposing(event)) return
  if (event.shiftKey) return event.key === " " ? "page-up" : undefined
  return scrollKeys[event.key]
}

/** Fields handle all keys themselves. Buttons and links handle those that scroll by a page, such as the space bar. */
function isScrollKeyTarget(target: EventTarget | null, key: ScrollKey) {
  if (!(target instanceof HTMLElement)) return true
  if (target.matches("input, textarea, select") || target.isContentEditable) return false
  return !(key.startsWith("page-") && target.closest('button, a[href], summary, audio, video, [role="button"]'))
}

/** A nested scroll area gets the key as long as it can scroll in that direction. */
function scrollKeyOwner(root: Element, target: EventTarget | null, key: ScrollKey): Element {
  const nearest = target instanceof Element ? target.closest("[data-scrollable]") : null
  if (!nearest) return root
  return !root.contains(nearest) || canScrollKey(nearest, key) ? nearest : root
}

export function canScrollKey(element: Element, key: ScrollKey) {
  if (key === "up" || key === "page-up" || key === "home") return element.scrollTop > 0
  // On a zoomed page the offset is fractional, and at the very end slightly smaller than the rounded heights suggest.
  return element.scrollHeight - element.clientHeight - element.scrollTop >= 1
}

/** Returns the event's scroll key if `root` is the area that should scroll. */
export function ownScrollKey(root: Element, event: KeyboardEvent) {
  const key = scrollKey(event)
  return key && isScrollKeyTarget(event.target, key) && scrollKeyOwner(root, event.target, key) === root
    ? key
    : undefined
}
