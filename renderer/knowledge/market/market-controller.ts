// The published knowledge bases, loaded page by page.

import { onMount } from "solid-js"
import { type KnowledgeMarketItem, MARKET_ORDERS, type MarketOrder } from "#common/cloud/knowledge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import type { MarketBridge } from "#renderer/knowledge/bridge.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

interface MarketState {
  items: KnowledgeMarketItem[]
  /** 0 before the first answer. */
  page: number
  pages: number
  busy: false | "load" | "more"
  failed: boolean
  order: MarketOrder
}

export function createKnowledgeMarket(bridge: Pick<MarketBridge, "list">) {
  const [state, update] = createState<MarketState>({
    items: [],
    page: 0,
    pages: 0,
    busy: false,
    failed: false,
    order: MARKET_ORDERS[0]
  })
  const set = (change: Partial<MarketState>) => update((draft) => Object.assign(draft, change))
  const freshness = createFreshness()

  async function load(more = false) {
    const isFresh = freshness.supersede()
    set({ busy: more ? "more" : "load", failed: false, ...(!more && { items: [], page: 0, pages: 0 }) })
    const answer = await bridge.list(state.page + 1, state.order).catch(logFailure("list the knowledge market"))
    if (!isFresh()) return
    if (!answer?.ok) return set({ busy: false, failed: true })
    // The order may have changed between two pages, so an item can appear on both.
    const known = new Set(state.items.map(({ id }) => id))
    const { items, page, pages } = answer.value
    set({ busy: false, items: [...state.items, ...items.filter(({ id }) => !known.has(id))], page, pages })
  }

  function sort(order: MarketOrder) {
    set({ order })
    void load()
  }

  onMount(() => void load())
  return { state, load, sort, hasMore: () => state.page < state.pages }
}
