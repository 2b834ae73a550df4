import { type Accessor, createComputed, createEffect, createMemo } from "solid-js"
import { useFilteredList } from "#renderer/kit/list/filtered.ts"
import type { PromptInputState } from "#renderer/prompt/editor/machine.ts"
import type { PromptInputSuggestion } from "#renderer/prompt/editor/suggestion/suggestion-rows.ts"

type Rows = readonly PromptInputSuggestion[]

export interface SuggestionSources {
  /** Called when the "@" list opens. */
  prepareContext: () => void
  /** The "@" suggestions that need no search: references, agents, resources and open files. */
  context: Accessor<Rows>
  searchContextFiles: (query: string) => Promise<Rows>
  commands: Accessor<Rows>
}

/** The rows of the open list, ranked by its query. While no list is open, nothing is read or searched. */
export function createSuggestionList(
  popover: Accessor<PromptInputState["popover"]>,
  sources: SuggestionSources,
  maxMentions?: number
) {
  const type = createMemo(() => popover().type)
  const query = () => {
    const list = popover()
    return list.type === "closed" ? "" : list.query
  }

  function contextRows(query: string) {
    const fixed = sources.context()
    if (!query.trim()) return fixed
    const isNew = (row: PromptInputSuggestion) => !fixed.some(({ id }) => id === row.id)
    return sources.searchContextFiles(query).then((found) => [...fixed, ...found.filter(isNew)])
  }

  const list = useFilteredList<PromptInputSuggestion>({
    items: (query) => (type() === "closed" ? [] : type() === "context" ? contextRows(query) : sources.commands()),
    key: (row) => row.id,
    get filterKeys() {
      return type() === "context" ? ["label"] : ["label", "description"]
    }
  })

  // Not an effect, because other effects would then see the rows of the previous query.
  createComputed(() => list.onInput(query()))
  createEffect(() => type() === "context" && sources.prepareContext())

  const rows = createMemo(() => (type() === "context" ? list.flat().slice(0, maxMentions) : list.flat()))

  return {
    rows,
    /** True while the rows belong to an earlier query. */
    loading: () => list.grouped.loading || list.filter() !== query()
  }
}
