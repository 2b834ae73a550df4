// Divides the width between the conversation and a column with the side panel and the terminal.

import {
  createComputed,
  createEffect,
  createMemo,
  createSignal,
  on,
  onCleanup,
  onMount,
  type ParentProps,
  Show
} from "solid-js"
import { Dynamic } from "solid-js/web"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { ResizeHandle } from "#renderer/kit/panel/resize/handle.tsx"
import { flag } from "#renderer/kit/part.ts"
import { DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { TerminalPane } from "#renderer/session/page/terminal.tsx"
import type { SidePanel } from "#renderer/session/panel/side-panel.tsx"
import type { SessionSlots } from "#renderer/session/slots.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { createSizing } from "#renderer/state/panel/sizing.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import "./panel-row.css"

const SESSION_PANEL_WIDTH_MIN = 360
const SIDE_WIDTH_MIN = 360
const GAP = 8

export interface PanelsProps {
  sidePanel: SidePanel | undefined
  terminal: SessionSlots["terminal"]
}

export function PanelRow(props: ParentProps<PanelsProps>) {
  const layout = useLayout()
  const { view } = useSessionLayout()
  const sizing = createSizing()
  const command = useCommand()
  const { t } = useLanguage()
  const [sizes, setSizes] = createSignal({ row: innerWidth, width: innerWidth })
  let row!: HTMLDivElement
  const observer = new ResizeObserver(() => setSizes({ row: row.clientWidth, width: innerWidth }))
  onMount(() => observer.observe(row))
  onCleanup(() => observer.disconnect())

  const workbench = useShellSidebar()
  // If a panel of the workbench is open, the row is much narrower than the window.
  const isWide = () => (workbench?.panelOpen() ? sizes().row : sizes().width) >= DESKTOP_WIDTH
  const panelFits = () => isWide() || !workbench?.panelOpen()
  const hasPanel = () =>
    Boolean(props.sidePanel) && panelFits() && (view().reviewPanel.opened() || layout.fileTree.opened())
  const hasTerminal = () => Boolean(props.terminal) && view().terminal.opened()
  // Beside the conversation, the terminal would have only some thirty columns.
  const isCramped = () => hasTerminal() && !hasPanel() && sizes().row < SESSION_PANEL_WIDTH_MIN + GAP + SIDE_WIDTH_MIN
  const isNarrow = () => !isWide() || isCramped()
  const isSplit = () => !isNarrow() && (hasPanel() || hasTerminal())
  const isStacked = () => hasPanel() && hasTerminal()
  const isBelow = () => isStacked() || isNarrow()
  const isCovered = () => isNarrow() && hasPanel()
  const maxWidth = () => Math.max(SESSION_PANEL_WIDTH_MIN, sizes().row - SIDE_WIDTH_MIN)
  const isTreeAlone = () => !view().reviewPanel.opened() && !hasTerminal()
  const wantedWidth = () =>
    isTreeAlone() ? sizes().row - GAP - layout.fileTree.width() : Math.min(layout.session.width(), maxWidth())
  const width = () => Math.max(SESSION_PANEL_WIDTH_MIN, wantedWidth())

  // Restores the focus when the focused element was removed or covered, because an input method needs a focused field.
  let column!: HTMLDivElement
  let stack: HTMLDivElement | undefined
  const isFocusLost = () =>
    document.activeElement === document.body || (isCovered() && column.contains(document.activeElement))
  function reclaimFocus() {
    if (!isFocusLost()) return
    if (isCovered()) stack?.focus()
    // Not if documents were opened instead: the command would replace them by the conversation.
    else if (!workbench?.documentsActive()) command.trigger("input.focus")
  }
  const panelState = () => [
    isCovered(),
    view().reviewPanel.opened(),
    layout.fileTree.opened(),
    hasPanel(),
    hasTerminal()
  ]
  createComputed(
    on(panelState, () => row.contains(document.activeElement) && queueMicrotask(reclaimFocus), { defer: true })
  )

  // A click on the button that closes the last panel leads back to the conversation.
  const isConversationAlone = createMemo(() => !hasPanel() && !hasTerminal())
  createEffect(
    on(
      isConversationAlone,
      (isAlone) => {
        const wasClicked = document.activeElement?.matches("button:not(:focus-visible)")
        if (isAlone && wasClicked && !workbench?.panelOpen()) command.trigger("input.focus")
      },
      { defer: true }
    )
  )

  // A dialog can't return the focus to a panel that has closed meanwhile, such as that of the ended terminals.
  const dialog = useDialog()
  let hasChangedUnderDialog = false
  createComputed(on(panelState, () => (hasChangedUnderDialog = Boolean(dialog.active)), { defer: true }))
  createComputed(() => {
    if (dialog.active) return
    if (hasChangedUnderDialog) queueMicrotask(reclaimFocus)
    hasChangedUnderDialog = false
  })

  return (
    <div
      ref={row}
      data-component="session-row"
      data-narrow={flag(isNarrow())}
      data-covered={flag(isCovered())}
      data-animated={flag(!sizing.active() && (hasPanel() || !hasTerminal()))}
    >
      <div ref={column} data-slot="session-column" style={{ width: isSplit() ? `${width()}px` : "100%" }}>
        {props.children}
        <Show when={isSplit() && !isTreeAlone()}>
          <ResizeHandle
            label={t("session.tab.session")}
            direction="horizontal"
            size={width()}
            min={SESSION_PANEL_WIDTH_MIN}
            max={maxWidth()}
            {...sizing.dragProps(layout.session.resize)}
          />
        </Show>
      </div>
      <Show when={hasPanel() || hasTerminal()}>
        <div ref={stack} data-slot="side-stack" tabIndex={-1}>
          <Show when={hasPanel()}>
            <Dynamic component={props.sidePanel?.View} sizing={sizing} />
          </Show>
          <Show when={hasTerminal()}>
            <TerminalPane terminal={props.terminal} isBelow={isBelow()} sizing={sizing} />
          </Show>
        </div>
      </Show>
    </div>
  )
}
