import { existsSync, mkdirSync } from "node:fs"
import { dirname } from "node:path"
import { firstProject } from "#desktop/shell/application/first-launch.ts"
import type { AccountStorage } from "#desktop/shell/storage/account/layout.ts"

/**
 * Returns the first project's folder, or before it exists, that of the server's database. The agent server opens its
 * working directory as a project, so it must not be the program's own folder.
 */
export function workingDirectory(documents: string, { environment }: AccountStorage) {
  const data = dirname(environment.KESTRUNE_DB)
  mkdirSync(data, { recursive: true, mode: 0o700 })
  const project = firstProject(documents)
  return existsSync(project) ? project : data
}
