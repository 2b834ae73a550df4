// The client of a second-generation server.

import { createMethods, createSdkForServer, type ServerEntry } from "#common/client/client.ts"
import { atLocation } from "#common/client/operation.ts"
import type { McpResource, McpStatus } from "#common/records/mcp.ts"
import type { Project, ProjectDirectory } from "#common/records/project.ts"
import type { VcsFileDiff, VcsFileStatus } from "#common/records/vcs.ts"
import type { Data, DiffInput } from "#renderer/sync/server/api/api.ts"
import type { Fetch } from "#renderer/sync/server/request.ts"

/**
 * Inferred from the function, so operations added below appear in the type without further work.
 */
export type SecondClient = ReturnType<typeof createSecondClient>

/** Some servers leave out an empty list of sandboxes. */
type SecondProject = Omit<Project, "sandboxes"> & Partial<Project>

/**
 * The default comes after the spread, so readers of a project can count on a list. An existing
 * list is kept.
 */
export const projectOf = (project: SecondProject): Project => ({ ...project, sandboxes: project.sandboxes ?? [] })

/**
 * A body with its list under `data`. The project operations answer without this wrapper, so their
 * callers unwrap one level less.
 */
type List<Item> = Data<readonly Item[]>

/** Operations that servers other than ours have. */
const additionalOperations = {
  project: {
    list: atLocation("GET", "/api/project").answers<readonly SecondProject[]>(),
    current: atLocation("GET", "/api/project/current").answers<SecondProject>(),
    directories: atLocation("GET", "/api/project/{projectID}/directories").answers<readonly ProjectDirectory[]>()
  },
  vcs: {
    status: atLocation("GET", "/api/vcs/status").answers<List<VcsFileStatus>>(),
    diff: atLocation("GET", "/api/vcs/diff")
      .query<DiffInput>("mode", "context", "path")
      .answers<List<Required<VcsFileDiff>>>()
  },
  mcp: {
    list: atLocation("GET", "/api/mcp").answers<List<{ name: string; status: McpStatus }>>(),
    connect: atLocation("POST", "/api/mcp/{server}/connect").answers<unknown>(),
    disconnect: atLocation("POST", "/api/mcp/{server}/disconnect").answers<unknown>(),
    resource: {
      catalog: atLocation("GET", "/api/mcp/resource").answers<
        Data<{ resources: readonly (Omit<McpResource, "client"> & { server: string })[] }>
      >()
    }
  }
}

/**
 * Failed requests throw, so callers need no check for an error in the result. The additional
 * operations are spread last and replace a whole group of the same name in `client.v2`, not just
 * single members of it.
 */
export function createSecondClient(server: ServerEntry, fetch?: Fetch) {
  const client = createSdkForServer({ server, throwOnError: true, ...(fetch && { fetch }) })
  // Both sets of operations are built on this one client, so the check covers them together.
  client.client.hooks.response.push(rejectWebPage)
  return { ...client.v2, ...createMethods(additionalOperations, client) }
}

/** For an unknown route, some servers return their web page. */
function rejectWebPage(response: Response, request: Request) {
  // Compares only the start, because the header can go on with a charset, as in "text/html;
  // charset=utf-8". A response without the header passes. Without this check a web page with a
  // success status would be taken for an answer.
  if (!response.headers.get("content-type")?.startsWith("text/html")) return response
  throw new Error(`Request is not supported by this server: ${request.method} ${request.url}`)
}
