// Stores which conversation each tab belongs to, and the state that each conversation needs for its tabs.

import { createSignal } from "solid-js"
import type { WorkspaceModule } from "#renderer/workbench/shell/modules.ts"

interface ScopeMemory {
  /** The tab that was active when the scope was left. */
  activeID: string
  /** The last activated tab of each module. */
  recent: Map<WorkspaceModule, string>
  /** The keys of targets whose tabs the user has closed. */
  dismissed: Set<string>
  /** The scope of the session that this draft has become. */
  adoptedBy?: string
}

export function createTabScopes() {
  const owners = new Map<string, string>()
  const memories = new Map<string, ScopeMemory>()
  const [trackOwners, ownersChanged] = createSignal(undefined, { equals: false })

  function memoryOf(scope: string): ScopeMemory {
    const memory = memories.get(scope) ?? { activeID: "", recent: new Map(), dismissed: new Set() }
    memories.set(scope, memory)
    return memory
  }

  function ownerOf(tabID: string) {
    trackOwners()
    return owners.get(tabID)
  }

  function forgetTab(tabID: string) {
    owners.delete(tabID)
    for (const { recent } of memories.values())
      for (const [module, id] of recent) if (id === tabID) recent.delete(module)
  }

  function adopt(from: string, to: string) {
    const source = memoryOf(from)
    const target = memoryOf(to)
    for (const [tabID, owner] of owners) if (owner === from) owners.set(tabID, to)
    for (const [module, tabID] of source.recent) target.recent.set(module, tabID)
    target.activeID = source.activeID || target.activeID
    memories.set(from, { activeID: "", recent: new Map(), dismissed: source.dismissed, adoptedBy: to })
    ownersChanged()
  }

  function clear() {
    owners.clear()
    memories.clear()
  }

  const setOwner = (tabID: string, scope: string) => void owners.set(tabID, scope)

  return { memoryOf, ownerOf, setOwner, forgetTab, adopt, clear }
}
