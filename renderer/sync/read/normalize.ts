// What the compatible API answers, in the shapes that the stores hold.

import { withoutAbsent } from "#common/json.ts"
import type { PermissionRequest } from "#common/permission.ts"
import type { Project } from "#common/project.ts"
import type { Session } from "#common/session.ts"
import type { ServerApi, SessionListInput } from "#renderer/sync/server/api/api.ts"
import type { PermissionRequestV2, SessionInfo } from "#renderer/sync/server/api/records.ts"
import { permissionRequest } from "#renderer/sync/server/event/event.ts"
import { placeholderTitle } from "#renderer/sync/session/title.ts"

/**
 * Tells the two shapes apart by `location`. A session without it is returned as the same object,
 * not as a copy.
 */
export function normalizeSessionInfo(session: Session | SessionInfo): Session {
  if (!("location" in session)) return session
  // If the server has sent a `legacy` record, it is used whole and nothing is converted.
  if (session.legacy) return session.legacy
  const { id, projectID, parentID, cost, tokens, agent, model, time, location, subpath, revert } = session
  // The ID also serves as the slug, and an empty title is replaced by the placeholder, like a
  // missing one. `subpath` is renamed to `path`, and the location is split into `directory` and
  // `workspaceID`.
  return {
    id,
    slug: id,
    projectID,
    directory: location.directory,
    title: session.title || placeholderTitle(session),
    version: "",
    time,
    ...withoutAbsent({ parentID, cost, tokens, agent, model, revert, path: subpath, workspaceID: location.workspaceID })
  }
}

/**
 * The presence of `permission` marks a request that already has the stores' format, so it is
 * returned unconverted.
 */
export const normalizePermissionRequest = (request: PermissionRequest | PermissionRequestV2) =>
  "permission" in request ? request : permissionRequest(request)

/** A second-generation server leaves an empty list of sandboxes out. */
export const normalizeProjectInfo = (project: Omit<Project, "sandboxes"> & Partial<Project>): Project => ({
  ...project,
  sandboxes: project.sandboxes ?? []
})

/** Every session that the input selects. It takes no `limit`: a first-generation server would stop there. */
export async function listAllSessions(
  api: Pick<ServerApi["session"], "list">,
  input: Omit<SessionListInput, "limit" | "cursor">
) {
  const sessions: Session[] = []
  // Undefined for the first request, which therefore starts at the beginning.
  let cursor: string | undefined
  do {
    const page = await api.list({ ...input, cursor })
    sessions.push(...page.data.map(normalizeSessionInfo))
    // An empty page ends the loop even if it names a next cursor, because a server that always
    // sends one would keep it running forever. Pages of 2, 1 and 0 sessions take three requests
    // and give three sessions.
    cursor = page.data.length > 0 ? page.cursor.next : undefined
  } while (cursor !== undefined)
  return sessions
}
