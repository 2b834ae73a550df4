// The widths of the conversation (the dock) and the panel, in pixels, and their storage.

import { isRecord } from "#common/json.ts"
import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import type { Page, Panel } from "#renderer/workbench/shell/modules.ts"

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

/** Holds only widths. Open panels are stored for each conversation instead. */
export const preferencesKey = "quorvel.shell.preferences"

/** The dock has a separate width for each panel. */
export function storedDockWidth(panel: Panel) {
  const { dock } = readPreferences()
  if (!isRecord(dock)) return toWidth(dock) ?? dockDefault
  // The files panel was called "artifacts" in earlier versions.
  return toWidth(dock[panel] ?? (panel === "files" ? dock["artifacts"] : undefined)) ?? dockDefault
}

export const storedKnowledgeWidth = () => toWidth(readPreferences()["knowledge"]) ?? knowledgeDefault

export function writePreferences({ panel, dock, knowledgeWidth }: LayoutState & { panel: Panel | null }) {
  const { dock: docks } = readPreferences()
  // Without a panel the dock fills the window, so the stored widths stay unchanged.
  const widths = panel ? { ...(isRecord(docks) && docks), [panel]: dock } : docks
  writeLocal(preferencesKey, { dock: widths, knowledge: knowledgeWidth })
}

function readPreferences() {
  const stored = readLocal(preferencesKey)
  return isRecord(stored) ? stored : {}
}

const toWidth = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined
