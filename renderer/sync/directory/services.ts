import type { QueryClient } from "@tanstack/solid-query"
import type { Project } from "#common/records/project.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import type { Notices } from "#renderer/sync/directory/notices.ts"
import type { QueryOptions } from "#renderer/sync/read/queries.ts"
import type { ServerReader } from "#renderer/sync/read/reader.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

/** Shared by all directories of a server. */
export interface DirectoryServices {
  readonly scope: ServerScope
  readonly reader: ServerReader
  readonly session: ServerSession
  readonly queryClient: QueryClient
  readonly queryOptions: QueryOptions
  readonly notices: Notices
  readonly onProject: (project: Project) => void
  /** Loads which sessions of the directory are running or waiting for an answer. */
  readonly refreshActivity: (directory: string) => Promise<void>
  readonly queueReload: (key: string) => void
}
