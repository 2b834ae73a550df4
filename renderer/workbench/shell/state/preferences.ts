// Stores the widths of the dock and the knowledge panel. Open panels are stored for each conversation instead.

import { isRecord } from "#common/json.ts"
import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import type { Panel } from "#renderer/workbench/shell/modules.ts"
import { dockDefault, knowledgeDefault, type LayoutState } from "#renderer/workbench/shell/state/layout.ts"

export const preferencesKey = "quorvel.shell.preferences"

/** The dock has a separate width for each panel. */
export function storedDock(panel: Panel) {
  const { dock } = readPreferences()
  if (!isRecord(dock)) return width(dock) ?? dockDefault
  // The files panel was called "artifacts" in earlier versions.
  return width(dock[panel] ?? (panel === "files" ? dock["artifacts"] : undefined)) ?? dockDefault
}

export const storedKnowledgeWidth = () => width(readPreferences()["knowledge"]) ?? knowledgeDefault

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

const width = (value: unknown) => (typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined)
