// The state of the agent servers inside Linux distributions, on Windows.

import { skipToken, useQuery, useQueryClient } from "@tanstack/solid-query"
import { onCleanup } from "solid-js"
import type { WslServersState } from "#common/bridge/wsl.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"

/** `useWslServers().data` is the latest state. Without WSL it is undefined, and nothing is loading. */
export const { provider: WslServersProvider, use: useWslServers } = createSimpleContext({
  name: "WslServers",
  init: createWslServers
})

const QUERY_KEY = ["platform", "wslServers"]

function createWslServers() {
  const { wslServers } = usePlatform()
  const queries = useQueryClient()
  // A pushed state cancels the first query, whose result may be older.
  const stop = wslServers?.subscribe(({ state }) => {
    void queries.cancelQueries({ queryKey: QUERY_KEY })
    queries.setQueryData<WslServersState>(QUERY_KEY, state)
  })
  if (stop) onCleanup(stop)

  return useQuery(() => ({
    queryKey: QUERY_KEY,
    queryFn: wslServers ? () => wslServers.getState() : skipToken,
    staleTime: Infinity,
    gcTime: Infinity
  }))
}
