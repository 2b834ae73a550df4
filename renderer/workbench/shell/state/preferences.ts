// The widths that outlive the page. What is open does not: a conversation that is shown for the first time has no panel.

import { isRecord } from "#common/json.ts"
import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import type { Panel } from "#renderer/workbench/shell/modules.ts"
import { dockDefault, knowledgeDefault, type LayoutState } from "#renderer/workbench/shell/state/layout.ts"

export const preferencesKey = "quorvel.shell.preferences"

/** The dock has a width for each panel. */
export function storedDock(panel: Panel) {
  const { dock } = readPreferences()
  if (!isRecord(dock)) return width(dock) ?? dockDefault
  // "artifacts" is what the files panel used to be called.
  return width(dock[panel] ?? (panel === "files" ? dock["artifacts"] : undefined)) ?? dockDefault
}

export const storedKnowledgeWidth = () => width(readPreferences()["knowledge"]) ?? knowledgeDefault

export function writePreferences({ panel, dock, knowledgeWidth }: LayoutState & { panel: Panel | null }) {
  const { dock: docks } = readPreferences()
  // Without a panel the dock has no width of its own, and what is stored stays as it is.
  const widths = panel ? { ...(isRecord(docks) && docks), [panel]: dock } : docks
  writeLocal(preferencesKey, { dock: widths, knowledge: knowledgeWidth })
}

function readPreferences() {
  const stored = readLocal(preferencesKey)
  return isRecord(stored) ? stored : {}
}

const width = (value: unknown) => (typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined)
