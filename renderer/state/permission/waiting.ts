import type { ServerPermissionState } from "#renderer/state/permission/server.ts"
import { sessionTreeRequest } from "#renderer/sync/directory/tree.ts"
import type { ServerSync } from "#renderer/sync/mirror/server-mirror.ts"

/**
 * Whether the session or one of its subagents waits for the user's answer or permission. Ignores requests that are
 * answered automatically.
 */
export function awaitsUser(
  sync: ServerSync,
  { autoResponds }: Pick<ServerPermissionState, "autoResponds">,
  session: { id: string; directory: string }
) {
  const tree = sync.sessionTree(session.directory)
  const { data } = sync.session
  const request =
    sessionTreeRequest(tree, data.permission, session.id, (request) => !autoResponds(request, session.directory)) ??
    sessionTreeRequest(tree, data.question, session.id)
  return request !== undefined
}
