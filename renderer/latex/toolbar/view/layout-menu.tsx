// The menu for the direction of the split. It is open while the pointer or the focus is on its button.

import { createSignal, For, onCleanup } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { BarePopover } from "#renderer/kit/popup/popover.tsx"
import type { SplitLayout } from "#renderer/latex/toolbar/view/split.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Long enough for the pointer to cross the gap between button and menu. */
const CLOSE_DELAY_MS = 180

/**
 * The entry with the layout undefined is a real choice: it gives the direction back to the tab's
 * width. It also counts as pressed while no direction is stored, since undefined === undefined.
 */
const LAYOUTS = [
  { layout: "horizontal", icon: "split", label: "quorvel.latex.splitHorizontal" },
  { layout: "vertical", icon: "unified", label: "quorvel.latex.splitVertical" },
  { layout: undefined, icon: "maximize", label: "quorvel.latex.splitAutomatic" }
] as const

/**
 * Call it while a component or root is being set up, as onCleanup needs an owner. The button and
 * the menu must share one result, because they keep each other open through the same timer.
 */
export function createLatexSplitLayoutMenu() {
  const [open, setOpen] = createSignal(false)
  let closeTimer: number | undefined
  onCleanup(() => clearTimeout(closeTimer))

  // Cancels a pending close first. If the pointer leaves the button at 0 ms and enters the menu at
  // 100 ms, the timer set for 180 ms no longer fires.
  function set(next: boolean) {
    clearTimeout(closeTimer)
    setOpen(next)
  }

  function leave() {
    // Pointer and focus can leave one after the other. Without this, the second call would
    // overwrite the id of the first timer, which could then no longer be cancelled.
    clearTimeout(closeTimer)
    closeTimer = setTimeout(() => setOpen(false), CLOSE_DELAY_MS)
  }

  const enter = () => set(true)
  const hoverHandlers = { onPointerEnter: enter, onPointerLeave: leave, onFocusIn: enter, onFocusOut: leave }
  return { open, close: () => set(false), hoverHandlers }
}

export function LatexSplitLayoutMenu(props: {
  anchor: HTMLElement | undefined
  menu: ReturnType<typeof createLatexSplitLayoutMenu>
  layout: SplitLayout
  onSelect: (layout: SplitLayout) => void
}) {
  const { t } = useLanguage()
  // The menu opens on mere hovering, so neither opening nor closing it may move the focus, for
  // instance out of the editor while the user types.
  const leaveFocus = (event: Event) => event.preventDefault()
  return (
    <BarePopover
      open={props.menu.open()}
      onOpenChange={(open) => open || props.menu.close()}
      anchorRef={() => props.anchor}
      placement="bottom"
      gutter={6}
    >
      {/* Rendered without a portal, so that Tab moves from the button into the menu. */}
      <BarePopover.Content
        class="qv-latex-layouts"
        aria-label={t("quorvel.latex.splitLayout")}
        onOpenAutoFocus={leaveFocus}
        onCloseAutoFocus={leaveFocus}
        {...props.menu.hoverHandlers}
      >
        <For each={LAYOUTS}>
          {({ layout, icon, label }) => (
            <Button
              size="compact"
              variant="ghost"
              icon={icon}
              label={t(label)}
              aria-pressed={props.layout === layout}
              onClick={() => {
                // May pass undefined, which the receiver must treat as the automatic direction and
                // not as a missing value.
                props.onSelect(layout)
                props.menu.close()
              }}
            />
          )}
        </For>
      </BarePopover.Content>
    </BarePopover>
  )
}
