// Divides the workbench's width between the conversation and the open panel.

import { createMemo } from "solid-js"
import { createElementSize } from "#renderer/kit/element-size.ts"
import type { Bodies } from "#renderer/workbench/bodies.ts"
import type { Shell } from "#renderer/workbench/shell/shell-controller.ts"
import { dockMax, dockMin, knowledgeMin } from "#renderer/workbench/shell/state/layout.ts"

/** Up to this width, both get half of the room. */
const NARROW_WIDTH = 760

export function createDock(shell: Shell, bodies: Bodies) {
  const { state } = shell
  const { size, observe } = createElementSize()
  const room = createMemo(() => size().width || innerWidth)

  // Stored preferences and events of tools may name a panel that this application doesn't have.
  const panel = createMemo(() => {
    const hasBody = state.panelDetail || shell.workspace.active()?.manuscriptReview
    return state.panel && (hasBody || bodies.offers(state.panel)) ? state.panel : null
  })
  // The documents home doesn't belong to a conversation, and uses the full width.
  const isCollapsed = () => state.dockCollapsed || panel() === "documents"
  // The knowledge panel keeps its width when the window is resized, and the conversation gets the rest.
  const isKnowledge = () => panel() === "knowledge" && !state.sourcePath && !isCollapsed()
  const max = () => Math.max(dockMin, isKnowledge() ? room() - knowledgeMin : dockMax(room()))
  const wanted = () => (isKnowledge() ? room() - state.knowledgeWidth : state.dock)

  return {
    panel,
    isCollapsed,
    isKnowledge,
    isNarrow: () => room() <= NARROW_WIDTH,
    max,
    width: () => Math.max(dockMin, Math.min(wanted(), max())),
    resize: (width: number) =>
      isKnowledge() ? shell.resizeKnowledge(room() - width, room()) : shell.resizeDock(width, room()),
    measure: observe
  }
}
