// Stores the panel state of the conversations that are not visible.

import { snapshot } from "#renderer/kit/state.ts"
import { NEW_CONVERSATION, type ShellState, type ShellStore } from "#renderer/workbench/shell/state/shell-state.ts"

export function createSessionPanels({ state, setState }: ShellStore) {
  const kept = new Map<string, Partial<ShellState>>()
  let current = ""

  /** False for a conversation that this page has not shown yet. */
  const isKnown = (scope: string) => scope === current || kept.has(scope)

  /** `first` is the initial state of an unknown conversation. */
  function switchTo(scope: string, first: Partial<ShellState> = {}) {
    if (scope === current) return
    const own = Object.entries(snapshot(state)).filter(([field]) => field in NEW_CONVERSATION)
    kept.set(current, Object.fromEntries(own))
    current = scope
    setState({ ...NEW_CONVERSATION, ...(kept.get(scope) ?? first) })
  }

  /** Gives a draft's panels to its session. If the draft is visible, they stay as they are. */
  function adopt(from: string, to: string) {
    const panels = kept.get(from)
    kept.delete(from)
    if (from === current) current = to
    else if (panels) kept.set(to, panels)
  }

  function clear() {
    kept.clear()
    current = ""
    setState({ ...NEW_CONVERSATION, keepsKnowledge: false })
  }

  return { isKnown, switchTo, adopt, clear }
}
