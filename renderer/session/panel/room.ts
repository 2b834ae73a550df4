import { batch, createEffect, createMemo, on } from "solid-js"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** The list of conversations, the conversation and a file beside its tree need this much. */
const WIDTH_FOR_ALL = 1100

/** The side panel and the workbench's panel have the same place beside the conversation: the later one gets it. */
export function shareRoomWithWorkbench() {
  const [workbench, { view }, { fileTree }] = [useShellSidebar(), useSessionLayout(), useLayout()]
  if (!workbench) return
  const panels = [view().reviewPanel, fileTree]
  const isTaken = createMemo(() => workbench.panelOpen())
  createEffect(on(isTaken, (isTaken) => isTaken && batch(() => panels.forEach((panel) => panel.close()))))

  const isWanted = createMemo(() => panels.some((panel) => panel.opened()))
  function makeRoom() {
    if (isTaken()) workbench?.hidePanel()
    if (innerWidth < WIDTH_FOR_ALL) workbench?.close()
  }
  createEffect(on(isWanted, (isWanted) => isWanted && makeRoom(), { defer: true }))
}
