// Loads the data of a directory into its store, and reports failures.

import { unwrap } from "solid-js/store"
import { overwrite, snapshot, type State } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { DirectoryData } from "#renderer/sync/directory/data.ts"
import type { DirectoryServices } from "#renderer/sync/directory/services.ts"
import { followQuery, refetchQuery } from "#renderer/sync/read/queries.ts"

/** Must be called under the store's reactive root. */
export function createDirectoryLoader(
  key: string,
  [store, update]: State<DirectoryData>,
  services: DirectoryServices,
  reportFailure: (failure: unknown) => void
) {
  const { queryClient, queryOptions: queries, notices } = services
  const unwrapped = unwrap(store)

  // The store is updated with every response to these queries, also if another component has sent them.
  const storeAs =
    <Field extends "path" | "config" | "trust" | "agent" | "command" | "vcs" | "mcp" | "lsp">(field: Field) =>
    (answer: DirectoryData[Field]) =>
      update((draft) => {
        overwrite(draft[field], snapshot(answer))
        if (field === "mcp") draft.mcp_ready = true
        if (field === "lsp") draft.lsp_ready = true
      })
  followQuery(queryClient, queries.path(key), storeAs("path"))
  followQuery(queryClient, queries.config(key), storeAs("config"))
  followQuery(queryClient, queries.trust(key), storeAs("trust"))
  followQuery(queryClient, queries.agents(key), storeAs("agent"))
  followQuery(queryClient, queries.commands(key), storeAs("command"))
  followQuery(queryClient, queries.vcs(key), storeAs("vcs"))
  followQuery(queryClient, queries.mcp(key), storeAs("mcp"))
  followQuery(queryClient, queries.lsp(key), storeAs("lsp"))
  followQuery(queryClient, queries.providers(key), (provider) =>
    update((draft) => Object.assign(draft, { provider, provider_ready: true }))
  )

  let providerRevision = 0
  let othersSucceeded = false

  /** Loads everything in parallel, and stores each response at once. One failure doesn't stop the others. */
  async function load(additionalLoads: readonly Promise<unknown>[]) {
    const essential = [
      refetchQuery(queryClient, queries.path(key)),
      refetchQuery(queryClient, queries.config(key)),
      refetchQuery(queryClient, queries.agents(key)),
      loadProject()
    ]
    const rest = [
      loadVcs(),
      loadLsp(),
      loadTrust().catch(logTrustFailure),
      reportLeftOut().catch(logProblemsFailure),
      ...additionalLoads
    ]
    const all = Promise.allSettled([...essential, ...rest])
    const providers = loadProviders()

    await Promise.allSettled(essential)
    if (unwrapped.status === "loading") update((draft) => (draft.status = "partial"))
    const failed = (await all).find((outcome) => outcome.status === "rejected")
    if (failed) {
      update((draft) => (draft.status = "partial"))
      reportFailure(failed.reason)
    } else notices.clearCorrectedFailure(key)
    othersSucceeded = !failed
    if (await providers) markComplete()
  }

  function markComplete() {
    if (othersSucceeded) update((draft) => (draft.status = "complete"))
  }

  async function loadProject() {
    const project = await services.reader.project(key)
    services.onProject(project)
    update((draft) => (draft.project = project.id))
  }

  /** Returns whether it has succeeded. Only the latest load shows a notice, and can be retried from it. */
  async function loadProviders(): Promise<boolean> {
    const revision = ++providerRevision
    const isLatest = () => revision === providerRevision
    try {
      await refetchQuery(queryClient, queries.providers(key))
      return true
    } catch (failure) {
      const retryProviders = async () => void (isLatest() && (await loadProviders()) && markComplete())
      if (isLatest()) notices.reportProvidersFailure(failure, retryProviders)
      return false
    }
  }

  const loadVcs = () => refetchQuery(queryClient, queries.vcs(key))
  const loadTrust = () => refetchQuery(queryClient, queries.trust(key))
  const reportLeftOut = async () => notices.reportLeftOut(key, await services.reader.configProblems(key))
  const loadLsp = () => refetchQuery(queryClient, queries.lsp(key))

  /** Also loads the commands, which include the prompts of MCP servers. */
  const loadMcp = () =>
    Promise.all([refetchQuery(queryClient, queries.mcp(key)), refetchQuery(queryClient, queries.commands(key))])

  const reloadMcpResources = () =>
    queryClient.invalidateQueries({ queryKey: queries.mcpResources(key).queryKey, exact: true })

  return { load, loadVcs, loadTrust, loadLsp, loadMcp, loadProviders, reloadMcpResources }
}

/** Older servers don't have these routes, and the directory works without them. */
const logTrustFailure = logFailure("read what the folder's settings wait for")
const logProblemsFailure = logFailure("read which files the configuration leaves out")
