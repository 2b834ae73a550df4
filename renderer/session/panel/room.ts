import { batch, createEffect, createMemo, on, onCleanup } from "solid-js"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/**
 * Closes the side panel when a panel of the workbench opens, and vice versa, because both use the space beside the
 * conversation.
 */
export function shareRoomWithWorkbench() {
  const [workbench, { view }, { fileTree }] = [useShellSidebar(), useSessionLayout(), useLayout()]
  if (!workbench) return
  const panels = [view().reviewPanel, fileTree]
  const isTaken = createMemo(() => workbench.panelOpen())
  createEffect(on(isTaken, (isTaken) => isTaken && batch(() => panels.forEach((panel) => panel.close()))))

  const isWanted = createMemo(() => panels.some((panel) => panel.opened()))
  createEffect(on(isWanted, (isWanted) => isWanted && isTaken() && workbench.hidePanel(), { defer: true }))
  createEffect(() => workbench.setSidePanelOpen(isWanted()))
  onCleanup(() => workbench.setSidePanelOpen(false))
}
