// Searches the knowledge bases in the agent's scope. Previous hits stay visible until new ones arrive.

import { createEffect, on } from "solid-js"
import type { KnowledgeHit, KnowledgeQuery } from "#common/cloud/knowledge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, snapshot } from "#renderer/kit/state.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type KnowledgeSearch = ReturnType<typeof createKnowledgeSearch>

interface SearchState {
  /** The text in the search field. */
  query: string
  /** How many recent years to search, including the current one. 0 searches all. */
  years: number
  /** The type of document to search for. Empty for all. */
  type: string
  /** The query that the current hits belong to. Further pages repeat it. */
  searched: Omit<KnowledgeQuery, "page"> | undefined
  hits: KnowledgeHit[]
  /** The service's explanation if the result may be incomplete. */
  message: string
  total: number
  page: number
  pages: number
  busy: false | "search" | "more"
  /** The kind of request that failed last. */
  error: false | "search" | "more"
}

/** The service returns no pages beyond this one. */
const LAST_PAGE = 50

const INITIAL: SearchState = {
  query: "",
  years: 0,
  type: "",
  searched: undefined,
  hits: [],
  message: "",
  total: 0,
  page: 0,
  pages: 0,
  busy: false,
  error: false
}

export function createKnowledgeSearch(bridge: Pick<KnowledgeBridge, "find">, scope: KnowledgeScope) {
  const [state, update] = createState(INITIAL)
  const set = (change: Partial<SearchState>) => update((draft) => Object.assign(draft, change))
  const freshness = createFreshness()

  const currentQuery = () => ({
    query: state.query.trim(),
    collections: [...scope.collections()],
    since: state.years ? new Date().getFullYear() - state.years + 1 : undefined,
    types: state.type ? [state.type] : undefined
  })

  const run = (more = false) => search(more && state.searched ? snapshot(state.searched) : currentQuery(), more)

  async function search(searched: NonNullable<SearchState["searched"]>, more = false) {
    if (!searched.query || searched.collections.length === 0) return
    const isFresh = freshness.supersede()
    const kind = more ? "more" : "search"
    set({ busy: kind, error: false })
    const answer = await bridge
      .find({ ...searched, page: more ? state.page + 1 : 1 })
      .catch(logFailure("search the knowledge bases"))
    if (!isFresh()) return
    if (!answer?.ok) return set({ busy: false, error: kind })
    const { hits, message, total, page, pages } = answer.value
    set({
      busy: false,
      searched,
      hits: more ? [...state.hits, ...hits] : hits,
      message,
      total,
      page,
      pages: Math.min(pages, LAST_PAGE)
    })
  }

  function filter(change: Partial<Pick<SearchState, "years" | "type">>) {
    set(change)
    if (state.searched) void run()
  }

  // Papers were added since a search that found nothing.
  const library = () => scope.state.library
  createEffect(
    on(library, () => state.searched && state.hits.length === 0 && void search(snapshot(state.searched)), {
      defer: true
    })
  )

  return { state, setQuery: (query: string) => set({ query }), filter, run, hasMore: () => state.page < state.pages }
}
