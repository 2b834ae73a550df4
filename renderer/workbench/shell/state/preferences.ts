// The layout that outlives the page. The dock has a width for each panel.

import { isRecord } from "#common/json.ts"
import { readLocal, writeLocal } from "../local.ts"
import { isPanel, isWorkbenchModuleID, isWorkspaceModule, type Panel } from "../modules.ts"
import type { LayoutState } from "./layout.ts"

export const preferencesKey = "quorvel.shell.preferences"

/** Each field is undefined where the stored one can't be used. */
export function readPreferences() {
  const stored = readLocal(preferencesKey)
  if (!isRecord(stored)) return undefined
  const page = isWorkbenchModuleID(stored["page"]) ? stored["page"] : undefined
  const named = stored["panel"] === "artifacts" ? "files" : stored["panel"]
  const panel = isPanel(named) ? named : isWorkspaceModule(page) ? page : undefined
  const dockCollapsed = typeof stored["dockCollapsed"] === "boolean" ? stored["dockCollapsed"] : undefined
  return { page, panel, dock: storedDock(panel), dockCollapsed, knowledge: width(stored["knowledge"]) }
}

export function storedDock(panel: Panel | null | undefined) {
  const docks = readDocks()
  if (!isRecord(docks)) return width(docks)
  // "artifacts" is what the files panel used to be called.
  return width(docks[panel ?? "code"] ?? (panel === "files" ? docks["artifacts"] : undefined))
}

export function writePreferences({
  page,
  panel,
  dock,
  dockCollapsed,
  knowledgeWidth
}: LayoutState & { panel: Panel | null }) {
  const docks = readDocks()
  const widths = { ...(isRecord(docks) && docks), [panel ?? "code"]: dock }
  writeLocal(preferencesKey, { page, panel, dock: widths, dockCollapsed, knowledge: knowledgeWidth })
}

function readDocks() {
  const stored = readLocal(preferencesKey)
  return isRecord(stored) ? stored["dock"] : undefined
}

const width = (value: unknown) => (typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined)
