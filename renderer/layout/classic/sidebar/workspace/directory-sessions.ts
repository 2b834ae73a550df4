import { useIsFetching } from "@tanstack/solid-query"
import { createMemo } from "solid-js"
import { sortedRootSessions } from "#renderer/layout/classic/sidebar/session/order.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

const MORE_SESSIONS = 5

/** The sidebar's list of a directory's sessions. It loads the directory. */
export function useDirectorySessions(directory: () => string, sortNow: () => number) {
  const bundle = useServerBundle({})
  const sync = () => bundle().sync
  const child = createMemo(() => sync().child(directory()))
  const store = () => child()[0]
  const sessions = createMemo(() => sortedRootSessions(store().session, sortNow()))
  const fetches = useIsFetching(
    () => ({ queryKey: sync().queryOptions.sessions(directory()).queryKey }),
    () => bundle().queryClient
  )

  return {
    sessions,
    loading: () => fetches() > 0 && sessions().length === 0,
    hasMore: () => store().sessionTotal > sessions().length,
    loadMore() {
      const [{ limit }, update] = child()
      // Recent sessions are listed beyond the limit. Counted from there, each step shows more.
      const shown = Math.max(limit, sessions().length)
      update((draft) => (draft.limit = shown + MORE_SESSIONS))
      return sync().project.loadSessions(directory())
    }
  }
}
