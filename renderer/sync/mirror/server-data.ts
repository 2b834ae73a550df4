// What a server says of itself, whatever the directory.

import { createSignal } from "solid-js"
import type { ConfigInfo } from "#common/config/config.ts"
import type { Project } from "#common/project.ts"
import type { Paths } from "#common/server.ts"
import { createState, overwrite, snapshot } from "#renderer/kit/state.ts"
import { emptyPaths } from "#renderer/sync/directory/data.ts"
import type { DirectoryServices } from "#renderer/sync/directory/services.ts"
import { emptyCatalog, type ProviderCatalog } from "#renderer/sync/read/catalog.ts"
import { normalizeProjectInfo } from "#renderer/sync/read/normalize.ts"
import { followQuery, reread } from "#renderer/sync/read/queries.ts"
import { byId, findById, upsert } from "#renderer/sync/read/sorted.ts"

interface ServerData {
  /** Sorted by id. */
  project: Project[]
  config: ConfigInfo
  /** Empty texts until it is loaded. */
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

  /** One failure doesn't stop the others, and what was known before stays. */
  async function load() {
    const outcomes = await Promise.allSettled([
      loadConfig(),
      reread(queryClient, queries.path()),
      loadProviders(),
      loadProjects()
    ])
    const failed = outcomes.find((outcome) => outcome.status === "rejected")
    if (failed) services.notices.serverFailed(failed.reason)
    setReady(true)
  }

  const loadConfig = () => reread(queryClient, queries.globalConfig())
  const loadProviders = () => reread(queryClient, queries.providers())

  const loadProjects = () =>
    services.session.journal.during(
      (event) => event.type === "project.updated",
      async (events) => {
        const answer = await reread(queryClient, queries.projects())
        const projects = snapshot(answer.toSorted(byId))
        for (const event of events) if (event.type === "project.updated") upsert(projects, event.properties)
        update((draft) => overwrite(draft.project, projects))
      }
    )

  /** The event carries the whole record, so a name or an icon that it lacks was taken away. */
  const setProject = (project: Project) => update((draft) => upsert(draft.project, normalizeProjectInfo(project)))

  /** A folder that is opened for the first time becomes a project after the list was read. */
  const addProject = (project: Project) => void (findById(data.project, project.id) ?? setProject(project))

  return { data, update, ready, load, loadProviders, loadConfig, setProject, addProject }
}
