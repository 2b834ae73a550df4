// Queries for the data of a server, for the stores and for views that show the loading state.

import { type QueryClient, type QueryKey, QueryObserver } from "@tanstack/solid-query"
import { onCleanup } from "solid-js"
import { pathKey } from "#renderer/kit/path-key.ts"
import type { ServerReader } from "#renderer/sync/read/reader.ts"

export type QueryOptions = ReturnType<typeof makeQueryOptionsApi>

export interface Query<Answer> extends Policy {
  readonly queryKey: QueryKey
  readonly queryFn: () => Promise<Answer>
}

type Policy = typeof policy

// The reader has its own retries, and a local server can be reached while the browser is offline.
const policy = { retry: false, networkMode: "always" } as const

export function makeQueryOptionsApi(scope: string, reader: ServerReader) {
  const keyOf = (name: string, directory?: string | null) => [scope, directory ? pathKey(directory) : null, name]
  const directoryQuery =
    <Answer>(name: string, read: (directory: string) => Promise<Answer>) =>
    (directory: string): Query<Answer> => ({
      ...policy,
      queryKey: keyOf(name, directory),
      queryFn: () => read(directory)
    })
  const optionalDirectoryQuery =
    <Answer>(name: string, read: (directory?: string) => Promise<Answer>) =>
    (directory?: string | null) =>
      directoryQuery(name, (requested) => read(requested || undefined))(directory ?? "")

  return {
    globalConfig: () => optionalDirectoryQuery("config", reader.config)(),
    projects: () => optionalDirectoryQuery("projects", reader.projects)(),
    path: optionalDirectoryQuery("path", reader.path),
    providers: optionalDirectoryQuery("providers", reader.providers),
    config: directoryQuery("config", reader.config),
    trust: directoryQuery("trust", reader.trust),
    agents: directoryQuery("agents", reader.agents),
    commands: directoryQuery("commands", reader.commands),
    references: directoryQuery("references", reader.references),
    mcp: directoryQuery("mcp", reader.mcp),
    mcpResources: directoryQuery("mcpResources", reader.mcpResources),
    lsp: directoryQuery("lsp", reader.lsp),
    vcs: directoryQuery("vcs", reader.vcs),
    /** Without a function, because it only tells views whether the session list is loading. */
    sessions: (directory: string) => ({ ...policy, queryKey: keyOf("loadSessions", directory) })
  }
}

/** Calls `show` with the cached result, and after every fetch by others, until the reactive owner is disposed. */
export function followQuery<Answer>(client: QueryClient, query: Query<Answer>, show: (answer: Answer) => void) {
  const observer = new QueryObserver(client, { ...query, enabled: false })
  const known = observer.getCurrentResult()
  if (known.isSuccess) show(known.data)
  let wasFetching = known.isFetching
  onCleanup(
    observer.subscribe((result) => {
      if (wasFetching && !result.isFetching && result.isSuccess) show(result.data)
      wasFetching = result.isFetching
    })
  )
}

/** Fetches again. Waits for a running fetch instead of sharing it, because that may have missed the latest change. */
export async function refetchQuery<Answer>(client: QueryClient, query: Query<Answer>) {
  const running = client.getQueryCache().find({ queryKey: query.queryKey, fetchStatus: "fetching" })
  if (running) await Promise.allSettled([running.promise])
  return client.fetchQuery({ ...query, staleTime: 0 })
}
