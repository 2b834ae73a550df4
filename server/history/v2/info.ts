// Converts a session's row into the record of the second runtime.

import { EmptyTokens, type Session } from "#common/records/session.ts"
import type { RevertState, SessionInfoV2 } from "#common/records/v2/session.ts"
import { fromRow, type SessionRow } from "#server/history/session/row.ts"

/**
 * Optional fields are left out when they are empty, not set to undefined or null. Directory and
 * workspace move together into `location`, and `path` becomes `subpath`. The variant "default"
 * applies unless the stored model names its own.
 */
export function infoFromRow(row: SessionRow): SessionInfoV2 {
  const { id, parentID, projectID, agent, model, cost = 0, tokens = EmptyTokens, time, title, ...rest } = fromRow(row)
  const { directory, workspaceID, path, revert } = rest
  const { created, updated, archived } = time
  return {
    id,
    ...(parentID && { parentID }),
    projectID,
    ...(agent && { agent }),
    ...(model && { model: { variant: "default", ...model } }),
    cost,
    tokens,
    time: { created, updated, ...(archived && { archived }) },
    title,
    location: { directory, ...(workspaceID && { workspaceID }) },
    ...(path && { subpath: path }),
    ...(revert && { revert: revertState(revert) })
  }
}

/**
 * Renames `file` to `path` in each entry and keeps its other fields. Snapshot and warning are
 * compared with undefined, so empty strings are kept, while a missing diff becomes an empty one.
 */
export function revertState(revert: Required<Session>["revert"]): RevertState {
  const { messageID, snapshot, diff = "", diffs = [], problems, warning } = revert
  return {
    messageID,
    ...(snapshot !== undefined && { snapshot }),
    diff,
    files: diffs.map(({ file: path, ...counts }) => ({ path, ...counts })),
    ...(problems && { problems }),
    ...(warning !== undefined && { warning })
  }
}
