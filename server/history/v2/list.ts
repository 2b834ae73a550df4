// Lists of sessions by their age, page by page.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import type { ListAnchor } from "#common/v2/session.ts"
import { isInFolder, isTitled, isWhole } from "#server/history/session/list.ts"
import type { SessionRow } from "#server/history/session/row.ts"
import { infoFromRow } from "#server/history/v2/info.ts"
import { type Order, reading } from "#server/history/v2/page.ts"

export interface SessionListFilter {
  readonly anchor?: ListAnchor
  readonly order?: Order
  readonly directory?: string
  readonly workspaceID?: string
  readonly project?: string
  /** A folder of the project, with those below it. */
  readonly subpath?: string
  /** Null asks for sessions without a parent. */
  readonly parentID?: string | null
  readonly search?: string
  readonly limit?: number
}

/**
 * Each filter that is given adds a condition, and all must hold. Without a limit, -1 is passed,
 * which SQLite takes as no limit.
 */
export const listSessions = Effect.fnUntraced(function* (db: SqlClient.SqlClient, filter: SessionListFilter) {
  const { anchor, order = "desc", directory, workspaceID, project, subpath, parentID, search, limit = -1 } = filter
  // The direction of reading sets both the comparison with the anchor and the sorting; the two
  // must agree, or a page would start at the wrong end.
  const { isAscending, inOrder } = reading(order, anchor?.direction ?? "next")
  // The list is never empty, so the WHERE clause has a condition even without filters.
  const where = [isWhole(db)]
  if (directory !== undefined) where.push(db`directory = ${directory}`)
  if (workspaceID !== undefined) where.push(db`workspace_id = ${workspaceID}`)
  if (project !== undefined) where.push(db`project_id = ${project}`)
  if (subpath) where.push(isInFolder(db, subpath))
  // Undefined means any parent, null means none.
  if (parentID !== undefined) where.push(parentID === null ? db`parent_id IS NULL` : db`parent_id = ${parentID}`)
  if (search !== undefined) where.push(isTitled(db, search))
  if (anchor !== undefined) {
    // Compares the time first and the identifier on a tie, as the sorting does. Descending from
    // (100, "b"), the next is (100, "a"), then anything older; the anchor itself is left out.
    const place = db`(${anchor.time}, ${anchor.id})`
    where.push(isAscending ? db`(time_created, id) > ${place}` : db`(time_created, id) < ${place}`)
  }
  // A keyword can't be a bound parameter, so it goes into the SQL text. Just these two fixed words
  // are possible.
  const way = db.literal(isAscending ? "ASC" : "DESC")
  const rows = yield* db<SessionRow>`
    SELECT * FROM session WHERE ${db.and(where)} ORDER BY time_created ${way}, id ${way} LIMIT ${limit}`
  return inOrder(rows).map(infoFromRow)
}, Effect.orDie)
