// The state of the workbench, combined from its parts.

import { createEffect, untrack } from "solid-js"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { isUtilityPanel } from "#renderer/workbench/shell/modules.ts"
import { type AccountState, initialAccount } from "#renderer/workbench/shell/state/account.ts"
import { type ActivityState, NO_ACTIVITY } from "#renderer/workbench/shell/state/activity.ts"
import { type ConversationState, initialConversation } from "#renderer/workbench/shell/state/conversation.ts"
import { dockDefault, type LayoutState, PLAIN_DOCK } from "#renderer/workbench/shell/state/layout.ts"
import { NO_PANELS, type PanelsState } from "#renderer/workbench/shell/state/panels.ts"
import { storedDock, storedKnowledgeWidth, writePreferences } from "#renderer/workbench/shell/state/preferences.ts"
import { NO_SCHOLAR, type ScholarState } from "#renderer/workbench/shell/state/scholar.ts"

export interface ShellState
  extends AccountState, ConversationState, PanelsState, ScholarState, ActivityState, LayoutState {
  /** Only one message to a roundtable is sent at a time, across all conversations. */
  scholarSending: boolean
  /** Keeps the knowledge panel mounted while a conversation without its tab is visible. */
  keepsKnowledge: boolean
}

export interface ShellStore {
  state: Readonly<ShellState>
  /** Updates the given fields in one change. */
  setState(change: Partial<ShellState>): void
}

/** The initial values of all fields that each conversation has for itself. */
export const NEW_CONVERSATION = { ...NO_PANELS, ...NO_SCHOLAR, ...NO_ACTIVITY, ...PLAIN_DOCK }

export function createShellState(bridge: object | undefined): ShellStore {
  const [state, update] = createState<ShellState>({
    ...initialAccount(bridge !== undefined),
    ...initialConversation(),
    ...NEW_CONVERSATION,
    page: "code",
    dock: dockDefault,
    knowledgeWidth: storedKnowledgeWidth(),
    scholarSending: false,
    keepsKnowledge: false
  })
  createEffect(() => writePreferences(state))

  function setState(change: Partial<ShellState>) {
    const fields = snapshot({ ...untrack(() => followingPanel(state, change)), ...change })
    update((draft) => Object.assign(draft, fields))
  }

  return { state, setState }
}

/** Adds the tab and the stored dock width of a panel that is being opened. */
function followingPanel(state: ShellState, { panel }: Partial<ShellState>): Partial<ShellState> {
  if (!panel || panel === state.panel) return {}
  const needsTab = isUtilityPanel(panel) && !state.utilityTabs.includes(panel)
  return {
    dock: storedDock(panel),
    ...(panel === "documents" && { beneathDocuments: state.panel }),
    ...(panel === "knowledge" && { keepsKnowledge: true }),
    ...(needsTab && { utilityTabs: [...state.utilityTabs, panel] })
  }
}
