// While the panel is closed, a project's panel flies out beside its tile, for as long as the pointer stays there.

import { createEffect, createSignal, onCleanup } from "solid-js"
import { createAim } from "#renderer/layout/classic/hover-intent.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"

const LEAVE_MS = 200

export function createFlyout() {
  const { sidebar } = useLayout()
  /** The root of the project that the pointer has chosen. */
  const [hovered, setHovered] = createSignal<string>()
  const [area, setArea] = createSignal<HTMLElement>()
  let leaving: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(leaving))

  const aim = createAim({
    enabled: () => !sidebar.opened(),
    active: hovered,
    el: () => area()?.querySelector('[data-slot="rail"]') ?? undefined,
    onActivate: setHovered
  })

  function close() {
    clearTimeout(leaving)
    aim.reset()
    setHovered()
  }

  /** A menu of the panel lies outside it, and a name that is being typed would be lost. */
  const isInUse = () => Boolean(area()?.querySelector('[aria-haspopup][aria-expanded="true"], input:focus'))

  function closeSoon() {
    clearTimeout(leaving)
    leaving = setTimeout(() => (isInUse() ? closeSoon() : close()), LEAVE_MS)
  }

  createEffect(() => sidebar.opened() && close())

  return {
    hovered,
    aim,
    setArea,
    close,
    closeSoon,
    stay: () => clearTimeout(leaving),
    /** For the small preview, which takes the panel's place while that is open. */
    setPreview(root: string, open: boolean) {
      if (sidebar.opened() && (open || hovered() === root)) setHovered(open ? root : undefined)
    }
  }
}
