// Shares the window's width between the conversation and the stack of side panel and terminal.

import { createSignal, onCleanup, onMount, type ParentProps, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { ResizeHandle } from "#renderer/kit/panel/resize/handle.tsx"
import { flag } from "#renderer/kit/part.ts"
import { DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { createSizing } from "#renderer/state/panel/sizing.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import type { SessionSlots, SidePanel } from "../slots.ts"
import "./row.css"

const SESSION_PANEL_WIDTH_MIN = 360
const SIDE_WIDTH_MIN = 360
const GAP = 8
const TERMINAL_HEIGHT = { min: 100, collapse: 50, maxShare: 0.6 }

type PanelRowProps = ParentProps<{ sidePanel: SidePanel["View"] | undefined; terminal: SessionSlots["terminal"] }>

export function PanelRow(props: PanelRowProps) {
  const [layout, { view }, sizing] = [useLayout(), useSessionLayout(), createSizing()]
  const [room, setRoom] = createSignal({ row: innerWidth, width: innerWidth, height: innerHeight })
  let row!: HTMLDivElement
  const observer = new ResizeObserver(() => setRoom({ row: row.clientWidth, width: innerWidth, height: innerHeight }))
  onMount(() => observer.observe(row))
  onCleanup(() => observer.disconnect())

  const workbench = useShellSidebar()
  // Beside a panel of the workbench the row is much narrower than the window.
  const isWide = () => (workbench?.panelOpen() ? room().row : room().width) >= DESKTOP_WIDTH
  const fits = () => isWide() || !workbench?.panelOpen()
  const hasPanel = () => Boolean(props.sidePanel) && fits() && (view().reviewPanel.opened() || layout.fileTree.opened())
  const hasTerminal = () => Boolean(props.terminal) && view().terminal.opened()
  // Beside the sidebar a small window would leave the terminal thirty columns.
  const isCramped = () => hasTerminal() && !hasPanel() && room().row < SESSION_PANEL_WIDTH_MIN + GAP + SIDE_WIDTH_MIN
  const isNarrow = () => !isWide() || isCramped()
  const isSplit = () => !isNarrow() && (hasPanel() || hasTerminal())
  const isStacked = () => hasPanel() && hasTerminal()
  const isBelow = () => isStacked() || isNarrow()
  const maxWidth = () => Math.max(SESSION_PANEL_WIDTH_MIN, room().row - SIDE_WIDTH_MIN)
  const isTreeAlone = () => !view().reviewPanel.opened() && !hasTerminal()
  const wantedWidth = () =>
    isTreeAlone() ? room().row - GAP - layout.fileTree.width() : Math.min(layout.session.width(), maxWidth())
  const width = () => Math.max(SESSION_PANEL_WIDTH_MIN, wantedWidth())
  const maxHeight = () => room().height * TERMINAL_HEIGHT.maxShare
  const height = () => Math.min(layout.terminal.height(), maxHeight())

  const dragging = (resize: (size: number) => void) => ({
    onPointerDown: sizing.start,
    onResize(size: number) {
      sizing.touch()
      resize(size)
    }
  })

  return (
    <div
      ref={row}
      data-component="session-row"
      data-narrow={flag(isNarrow())}
      data-covered={flag(isNarrow() && hasPanel())}
      data-animated={flag(!sizing.active() && (hasPanel() || !hasTerminal()))}
    >
      <div data-slot="session-column" style={{ width: isSplit() ? `${width()}px` : "100%" }}>
        {props.children}
        <Show when={isSplit() && !isTreeAlone()}>
          <ResizeHandle
            direction="horizontal"
            size={width()}
            min={SESSION_PANEL_WIDTH_MIN}
            max={maxWidth()}
            {...dragging(layout.session.resize)}
          />
        </Show>
      </div>
      <Show when={hasPanel() || hasTerminal()}>
        <div data-slot="side-stack">
          <Show when={hasPanel()}>
            <Dynamic component={props.sidePanel} stacked={isStacked()} sizing={sizing} />
          </Show>
          <Show when={hasTerminal()}>
            <div data-slot="terminal" style={isBelow() ? { flex: "none", height: `${height()}px` } : {}}>
              <Show when={isBelow()}>
                <ResizeHandle
                  direction="vertical"
                  size={height()}
                  min={TERMINAL_HEIGHT.min}
                  max={maxHeight()}
                  collapseThreshold={TERMINAL_HEIGHT.collapse}
                  onCollapse={view().terminal.close}
                  {...dragging(layout.terminal.resize)}
                />
              </Show>
              <Dynamic component={props.terminal} />
            </div>
          </Show>
        </div>
      </Show>
    </div>
  )
}
