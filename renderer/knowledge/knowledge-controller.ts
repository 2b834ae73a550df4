// State of the knowledge panel: the current mode, and the item that is open in place of it.

import { createSignal } from "solid-js"
import type { KnowledgeHit, KnowledgeMarketItem } from "#common/cloud/knowledge.ts"
import { createState } from "#renderer/kit/state.ts"
import type { CitedWork } from "#renderer/knowledge/cited-work.ts"
import type { KnowledgeDetailItem } from "#renderer/knowledge/detail/item.ts"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"

export type KnowledgeMode = (typeof KNOWLEDGE_MODES)[number]
export const KNOWLEDGE_MODES = ["browse", "market", "search"] as const

interface PanelState {
  mode: KnowledgeMode
  /** Whether the market has been opened. Its view is then kept. */
  marketVisited: boolean
  /** Each increase moves the focus into the search field. */
  searchFocus: number
}

interface PanelOptions {
  scope: KnowledgeScope
  /** Returns the name to show for a knowledge base without one. */
  defaultName: () => string
  /** Local services have the original file of each hit; the cloud offers only those of public knowledge bases. */
  isLocal: () => boolean
  /** The initial mode. */
  mode: KnowledgeMode
}

export function createKnowledgePanel({ scope, defaultName, isLocal, mode }: PanelOptions) {
  const [state, update] = createState<PanelState>({ mode, marketVisited: false, searchFocus: 0 })
  const [item, setItem] = createSignal<KnowledgeDetailItem>()
  const [marketItem, setMarketItem] = createSignal<KnowledgeMarketItem>()
  let opener: Element | null = null

  function rememberFocus() {
    if (!item() && !marketItem()) opener = document.activeElement
  }

  function open(next: KnowledgeDetailItem) {
    rememberFocus()
    setItem(next)
  }

  function openHit(hit: KnowledgeHit, cited?: CitedWork) {
    const collection = scope.state.library?.knowledge.find(({ id }) => id === hit.collection)
    const library = cited?.library || collection?.name || defaultName()
    const passages = cited?.passages ?? hit.snippets
    open({ kind: "hit", hit, passages, library, viewable: isLocal() || collection?.kind === "public" })
  }

  function openMarketItem(next: KnowledgeMarketItem) {
    rememberFocus()
    setMarketItem(next)
  }

  function close() {
    setItem(undefined)
    setMarketItem(undefined)
    // The list with this element has just become visible again.
    if (opener instanceof HTMLElement) opener.focus()
    opener = null
  }

  function setMode(mode: KnowledgeMode) {
    setItem(undefined)
    setMarketItem(undefined)
    opener = null
    update((draft) => {
      draft.mode = mode
      draft.marketVisited ||= mode === "market"
    })
  }

  const focusSearch = () => update((draft) => draft.searchFocus++)
  const addToScope = (id: string) => void scope.setCollections([...scope.collections(), id])

  function searchIn(id: string) {
    if (!scope.chosen(id)) addToScope(id)
    setMode("search")
    focusSearch()
  }

  return { state, item, marketItem, open, openHit, openMarketItem, close, setMode, addToScope, focusSearch, searchIn }
}
