// Reopens projects that were opened while the gateway could not be reached. A project asks its plugins for models only
// when it opens.

import { setTimeout as sleep } from "node:timers/promises"
import { hasRunningWork } from "#common/client/at-work.ts"
import type { KestruneClient } from "#common/client/client.ts"

export interface Project {
  directory: string
  client: KestruneClient
}

const FIRST_PAUSE_MS = 1000
const MAX_PAUSE_MS = 30_000

export function createReopener(hasModels: () => Promise<boolean>) {
  /** The open projects without the gateway's models, by directory. */
  const projectsWithoutModels = new Map<string, Project>()
  let isWatching = false

  async function watch() {
    isWatching = true
    for (let pauseMs = FIRST_PAUSE_MS; projectsWithoutModels.size > 0; pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)) {
      await sleep(pauseMs, undefined, { ref: false })
      if (!(await hasModels())) continue
      for (const project of projectsWithoutModels.values())
        await reopenIfIdle(project).catch((error: unknown) => {
          projectsWithoutModels.delete(project.directory)
          console.warn(`Could not open ${project.directory} again: ${error}`)
        })
    }
    isWatching = false
  }

  async function reopenIfIdle({ directory, client }: Project) {
    if (await hasRunningWork(client)) return
    // `hasRunningWork` opens the project if it was closed. Then it has its models, and is no longer in the map.
    if (projectsWithoutModels.delete(directory)) await client.instance.dispose()
  }

  return (project: Project, hasGotModels: boolean) => {
    if (hasGotModels) return void projectsWithoutModels.delete(project.directory)
    projectsWithoutModels.set(project.directory, project)
    if (!isWatching) void watch()
  }
}
