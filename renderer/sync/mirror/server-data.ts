// The data of a server that doesn't depend on the directory.

import { createSignal } from "solid-js"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { Project } from "#common/records/project.ts"
import type { Paths } from "#common/records/server.ts"
import { createState, overwrite, snapshot } from "#renderer/kit/state.ts"
import { emptyPaths } from "#renderer/sync/directory/data.ts"
import type { DirectoryServices } from "#renderer/sync/directory/services.ts"
import { emptyCatalog, type ProviderCatalog } from "#renderer/sync/read/catalog.ts"
import { followQuery, refetchQuery } from "#renderer/sync/read/queries.ts"
import { byId, findById, upsert } from "#renderer/sync/read/sorted.ts"
import { projectOf } from "#renderer/sync/server/api/second-client.ts"

interface ServerData {
  /** Sorted by id. */
  project: Project[]
  config: ConfigInfo
  /** Contains empty strings until it is loaded. */
  path: Paths
  provider: ProviderCatalog
}

export function createServerData(
  services: Pick<DirectoryServices, "queryClient" | "queryOptions" | "session" | "notices">
) {
  const { queryClient, queryOptions: queries } = services
  const [data, update] = createState<ServerData>({
    project: [],
    config: {},
    path: emptyPaths(),
    provider: emptyCatalog()
  })
  const [ready, setReady] = createSignal(false)

  followQuery(queryClient, queries.globalConfig(), (config) =>
    update((draft) => overwrite(draft.config, snapshot(config)))
  )
  followQuery(queryClient, queries.path(), (path) => update((draft) => overwrite(draft.path, snapshot(path))))
  followQuery(queryClient, queries.providers(), (provider) => update((draft) => (draft.provider = provider)))

  /** Loads everything in parallel. Data whose request fails stays unchanged. */
  async function load() {
    const outcomes = await Promise.allSettled([
      loadConfig(),
      refetchQuery(queryClient, queries.path()),
      loadProviders(),
      loadProjects()
    ])
    const failed = outcomes.find((outcome) => outcome.status === "rejected")
    if (failed) services.notices.reportServerFailure(failed.reason)
    else services.notices.clearCorrectedFailure("")
    setReady(true)
  }

  const loadConfig = () => refetchQuery(queryClient, queries.globalConfig())
  const loadProviders = () => refetchQuery(queryClient, queries.providers())

  const loadProjects = () =>
    services.session.journal.recordDuring(
      (event) => event.type === "project.updated",
      async (events) => {
        const answer = await refetchQuery(queryClient, queries.projects())
        const projects = snapshot(answer.toSorted(byId))
        for (const event of events) if (event.type === "project.updated") upsert(projects, event.properties)
        update((draft) => overwrite(draft.project, projects))
      }
    )

  /** Replaces the whole record, so that a removed name or icon disappears. */
  const setProject = (project: Project) => update((draft) => upsert(draft.project, projectOf(project)))

  /** Adds a project that the server has created for a new directory, after the list was loaded. */
  const addProject = (project: Project) => void (findById(data.project, project.id) ?? setProject(project))

  return { data, update, ready, load, loadProviders, loadConfig, setProject, addProject }
}
