// Registers the searches of all viewers: at most one is open, and Ctrl+F opens that of the viewer in use.

import { isComposing, latinKey } from "#renderer/kit/keyboard.ts"

export interface FindHost {
  element(): HTMLElement
  isOpen(): boolean
  open(): void
  close(): void
  next(direction: 1 | -1): void
}

/** The search of a viewer in another panel doesn't open, for example if the focused panel shows a PDF. */
const PANEL = 'section[aria-label], [role="tabpanel"], [data-slot="side-stack"]'

const hosts = new Set<FindHost>()
let lastUsed: FindHost | undefined

/** Returns the function that unregisters the host. */
export function registerFind(host: FindHost) {
  if (hosts.size === 0) window.addEventListener("keydown", onKeyDown, true)
  hosts.add(host)
  return () => {
    hosts.delete(host)
    if (lastUsed === host) lastUsed = undefined
    if (hosts.size === 0) window.removeEventListener("keydown", onKeyDown, true)
  }
}

export const markLastUsed = (host: FindHost) => void (lastUsed = host)

export function closeOtherFinds(host: FindHost) {
  for (const other of hosts) if (other !== host && other.isOpen()) other.close()
}

function onKeyDown(event: KeyboardEvent) {
  if (event.defaultPrevented || isComposing(event) || !(event.ctrlKey || event.metaKey) || event.altKey) return
  const key = latinKey(event)
  const target = event.composedPath()[0]
  if (target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea, select"))) return
  if (key === "a") return passOnSelectAll(event)
  const open = [...hosts].find((host) => host.isOpen())
  const host = key === "g" ? open : key === "f" ? (open ?? nearestHost()) : undefined
  if (!host) return
  event.preventDefault()
  event.stopPropagation()
  if (key === "f") host.open()
  else host.next(event.shiftKey ? -1 : 1)
}

/** Beside the only viewer of a panel, "select all" means its text. The browser would take the whole page's. */
function passOnSelectAll(event: KeyboardEvent) {
  const [host, other] = nearestHosts()
  const viewer = host?.element()
  if (!viewer || other || viewer === event.target || !document.activeElement?.closest(PANEL)) return
  viewer.focus({ preventScroll: true, focusVisible: false })
  if (!viewer.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault()
}

function nearestHost() {
  const nearHosts = nearestHosts()
  return nearHosts.find((host) => host === lastUsed) ?? nearHosts[0]
}

function nearestHosts() {
  const shown = [...hosts].filter(
    (host) =>
      host.element().checkVisibility({ visibilityProperty: true }) &&
      !host.element().closest('[aria-hidden="true"], [inert]')
  )
  // Goes up from the focused element, which may be in the viewer or a button beside it.
  for (let ancestor = document.activeElement; ancestor; ancestor = ancestor.parentElement) {
    const nearHosts = shown.filter((host) => host.element().contains(ancestor) || ancestor.contains(host.element()))
    if (nearHosts.length > 0) return nearHosts
    if (ancestor.matches(PANEL)) return []
  }
  return []
}
