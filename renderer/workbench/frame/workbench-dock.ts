// How the workbench's width is shared between the conversation and the open panel.

import { createMemo } from "solid-js"
import { createElementSize } from "#renderer/kit/element-size.ts"
import type { Bodies } from "#renderer/workbench/bodies.ts"
import type { Shell } from "#renderer/workbench/shell/shell-controller.ts"
import { dockMax, dockMin, knowledgeMin } from "#renderer/workbench/shell/state/layout.ts"

/** Up to this width the two share the room evenly. */
const NARROW_WIDTH = 760

export function createDock(shell: Shell, bodies: Bodies) {
  const { state } = shell
  const { size, observe } = createElementSize()
  const room = createMemo(() => size().width || innerWidth)

  // Stored preferences and tool events may name a panel for which this application has no body.
  const panel = createMemo(() => {
    const hasBody = state.panelDetail || shell.workspace.active()?.manuscriptReview
    return state.panel && (hasBody || bodies.offers(state.panel)) ? state.panel : null
  })
  // The documents home belongs to no conversation, and takes the whole sheet.
  const isCollapsed = () => state.dockCollapsed || panel() === "documents"
  // The knowledge panel is a side list: it keeps its width, and the conversation has the rest.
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
