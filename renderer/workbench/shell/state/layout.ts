// The widths of the conversation (the dock) and the panel, in pixels.

import type { Page } from "#renderer/workbench/shell/modules.ts"

export interface LayoutState extends DockMode {
  page: Page
  dock: number
  knowledgeWidth: number
}

/** The part of the layout that each conversation has for itself. */
interface DockMode {
  dockCollapsed: boolean
  immersive: boolean
  immersiveCollapsed: boolean
}

export const PLAIN_DOCK: DockMode = { dockCollapsed: false, immersive: false, immersiveCollapsed: false }

export const dockMin = 360
export const dockDefault = 360
export const knowledgeMin = 320
export const knowledgeDefault = 420
const PANEL_MIN = 480

export const dockMax = (workbenchWidth: number) => Math.max(dockMin, workbenchWidth - PANEL_MIN)

export const clampDock = (width: number, workbenchWidth: number) => clamp(width, dockMin, dockMax(workbenchWidth))

export const clampKnowledge = (width: number, workbenchWidth: number) =>
  clamp(width, knowledgeMin, workbenchWidth - dockMin)

const clamp = (value: number, min: number, max: number) => Math.round(Math.max(min, Math.min(max, value)))
