// While the panel is closed, hovering over a project's tile shows its panel as a flyout.

import { createEffect, createSignal, onCleanup } from "solid-js"
import { createAim } from "#renderer/layout/classic/hover-intent.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"

const CLOSE_DELAY_MS = 200

export function createFlyout() {
  const { sidebar } = useLayout()
  /** The root of the project whose flyout is open. */
  const [hovered, setHovered] = createSignal<string>()
  const [area, setArea] = createSignal<HTMLElement>()
  let closeTimer: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(closeTimer))

  const aim = createAim({
    enabled: () => !sidebar.opened(),
    active: hovered,
    el: () => area()?.querySelector('[data-slot="rail"]') ?? undefined,
    onActivate: setHovered
  })

  function close() {
    clearTimeout(closeTimer)
    aim.reset()
    setHovered()
  }

  /** Whether a menu or text field of the panel is in use. Menus lie outside the panel, and typed text would be lost. */
  const isInUse = () => Boolean(area()?.querySelector('[aria-haspopup][aria-expanded="true"], input:focus'))

  function closeSoon() {
    clearTimeout(closeTimer)
    closeTimer = setTimeout(() => (isInUse() ? closeSoon() : close()), CLOSE_DELAY_MS)
  }

  createEffect(() => sidebar.opened() && close())

  return {
    hovered,
    aim,
    setArea,
    close,
    closeSoon,
    cancelClose: () => clearTimeout(closeTimer),
    /** Opens or closes the small preview that replaces the flyout while the panel is open. */
    setPreview(root: string, open: boolean) {
      if (sidebar.opened() && (open || hovered() === root)) setHovered(open ? root : undefined)
    }
  }
}
