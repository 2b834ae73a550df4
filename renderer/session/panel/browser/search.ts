// The search of the file browser, and the result that is highlighted with the keyboard.

import { keepPreviousData, useQuery } from "@tanstack/solid-query"
import { createMemo, createSignal } from "solid-js"
import { applyFileListKeyDown } from "#renderer/content/review/panel/keys.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

const RESULT_LIMIT = 200

export function createFileSearch(onChoose: (path: string) => void) {
  const file = useFile()
  const { workspaceKey } = useSessionLayout()
  const [filter, setFilter] = createSignal("")
  const [markedPath, highlight] = createSignal<string>()
  const query = createMemo(() => filter().trim())

  const search = useQuery(() => ({
    queryKey: ["session-open-file", workspaceKey(), query()] as const,
    queryFn: async ({ queryKey: [, , text], signal }) => [
      ...new Set(await file.searchFiles(text, { limit: RESULT_LIMIT, signal }))
    ],
    enabled: query() !== "",
    // Doesn't cache results, because the agent may have created more files since.
    gcTime: 0,
    retry: false,
    placeholderData: keepPreviousData
  }))
  const files = createMemo(() => (query() && !search.isPending ? [...(search.data ?? [])] : []))
  const highlighted = createMemo(() => files().find((path) => path === markedPath()) ?? files()[0])

  /** Called when Enter is pressed while the results still belong to an earlier text: waits for the new ones. */
  async function chooseWhenFound() {
    const askedQuery = query()
    const { data } = await search.refetch({ cancelRefetch: false })
    const path = data?.find((path) => path === markedPath()) ?? data?.[0]
    if (path && askedQuery === query()) onChoose(path)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (!query() || isComposing(event)) return
    if (event.key === "Escape") setFilter("")
    else if (event.key === "Enter" && search.isFetching) void chooseWhenFound()
    else return applyFileListKeyDown(event, files(), highlighted(), { onHighlight: highlight, onSelect: onChoose })
    event.preventDefault()
  }

  return {
    filter,
    setFilter,
    query,
    files,
    isLoading: () => search.isPending,
    hasFailed: () => search.isError,
    highlighted,
    highlight,
    onKeyDown
  }
}
