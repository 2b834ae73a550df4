// Whether a sidebar is open. In a narrow window it covers the page, and its state is not stored.

import { createComputed, createMemo, createSignal, on, onCleanup, onMount, untrack } from "solid-js"
import { isComposing, latinKey } from "#renderer/kit/keyboard.ts"
import { readPreference, writePreference } from "#renderer/kit/preference.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createWindowWidth, DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"

type SidebarState = ReturnType<typeof createSidebarState>

interface SidebarOptions {
  /** Applies until the user opens or closes the sidebar. */
  defaultOpen?: boolean
  /** Something else needs the room. The sidebar closes unless the user opens it; the stored choice stays. */
  crowded?: boolean
  /** The largest window width at which the sidebar is modal. */
  mobileBreakpoint?: number
  storageKey?: string
  /** If given, the caller holds the open state for wide windows. */
  open?: boolean | undefined
  onOpenChange?: (open: boolean) => void
  /** Toggles the sidebar together with Ctrl or Meta. */
  keyboardShortcut?: string
}

export const { provider: SidebarProvider, use: useSidebar } = createSimpleContext({
  name: "Sidebar",
  init: (props: { value: SidebarState }) => untrack(() => props.value)
})

export function createSidebarState(options: SidebarOptions = {}) {
  const { mobileBreakpoint = DESKTOP_WIDTH, storageKey, keyboardShortcut } = options
  const stored = storageKey && readPreference(storageKey)
  const [desktopOpen, setDesktopOpen] = createSignal(
    stored === "true" || stored === "false" ? stored === "true" : undefined
  )
  const [mobileOpen, setMobileOpen] = createSignal(false)
  const width = createWindowWidth()
  const isMobile = createMemo(() => width() <= mobileBreakpoint)
  createComputed(on(isMobile, () => setMobileOpen(false)))
  const isCrowded = createMemo(() => options.crowded ?? false)
  const [isCrowdedOut, setCrowdedOut] = createSignal(false)
  createComputed(() => setCrowdedOut(isCrowded()))

  const open = createMemo(() =>
    isMobile() ? mobileOpen() : !isCrowdedOut() && (options.open ?? desktopOpen() ?? options.defaultOpen ?? true)
  )
  const toggle = () => setOpen(!open())

  function setOpen(next: boolean) {
    if (isMobile()) return void setMobileOpen(next)
    setDesktopOpen(next)
    setCrowdedOut(false)
    options.onOpenChange?.(next)
    if (storageKey) writePreference(storageKey, `${next}`)
  }

  function handleShortcut(event: KeyboardEvent) {
    if (event.defaultPrevented || event.repeat || event.altKey || isComposing(event)) return
    if (!(event.ctrlKey || event.metaKey) || latinKey(event) !== keyboardShortcut?.toLowerCase()) return
    event.preventDefault()
    toggle()
  }
  onMount(() => addEventListener("keydown", handleShortcut))
  onCleanup(() => removeEventListener("keydown", handleShortcut))

  return { open, setOpen, toggle, isMobile, state: () => (open() ? "expanded" : "collapsed") }
}
