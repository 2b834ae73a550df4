// Returns sessions in pages. The cursor contains the whole query, so that clients needn't repeat it.

import { Effect, Schema } from "effect"
import { ListAnchor, type SessionInfoV2 } from "#common/records/v2/session.ts"
import { cursorOf } from "#server/history/cursor.ts"
import { SessionStore } from "#server/history/v2/store.ts"
import { InvalidRequestError } from "#server/http/error.ts"
import { InvalidCursorError } from "#server/http/v2/error.ts"

const text = Schema.optionalKey(Schema.String)
/** Only for the first page: the cursor contains the order. */
export function orderField(item: string) {
  const description = `${item} order for the first page. Use desc for newest first or asc for oldest first.`
  return Schema.optionalKey(Schema.Literals(["asc", "desc"]).annotate({ description }))
}
export const cursorField = (more = "") =>
  Schema.optionalKey(
    Schema.String.annotate({
      description: `Opaque pagination cursor returned as cursor.previous or cursor.next in the previous response.${more}`
    })
  )

const queryFields = {
  directory: text,
  project: text,
  /** A folder of the project, including its subfolders. */
  subpath: text,
  workspace: text,
  /** "null" selects sessions without a parent. */
  parentID: text,
  search: text,
  order: orderField("Session"),
  limit: Schema.optionalKey(
    Schema.Int.check(Schema.isGreaterThan(0)).annotate({
      description: "Maximum number of sessions to return. Defaults to the newest 50 sessions."
    })
  )
}
export const SessionsQuery = { ...queryFields, cursor: cursorField() }
type Query = Schema.Struct<typeof SessionsQuery>["Type"]

const cursors = cursorOf(Schema.Struct({ ...queryFields, anchor: ListAnchor }))

/** The default limit. */
const pageLength = 50

export const sessionPage = Effect.fnUntraced(function* ({ cursor, ...query }: Query) {
  const decoded = cursor === undefined ? undefined : cursors.decode(cursor)
  if (cursor !== undefined && decoded === undefined) return yield* new InvalidCursorError({ message: "Invalid cursor" })
  const { anchor, ...criteria } = { anchor: undefined, ...(decoded ?? query) }
  const { limit = pageLength, workspace: workspaceID, parentID, ...filter } = criteria
  if (filter.subpath !== undefined && filter.project === undefined) {
    return yield* new InvalidRequestError({ message: "A subpath needs its project", kind: "Query", field: "subpath" })
  }

  const found = yield* SessionStore.use((sessions) =>
    sessions.list({
      ...filter,
      ...(workspaceID !== undefined && { workspaceID }),
      ...(parentID !== undefined && { parentID: parentID === "null" ? null : parentID }),
      ...(anchor !== undefined && { anchor }),
      // One more session shows whether there is another page.
      limit: limit + 1
    })
  )
  const isBackwards = anchor?.direction === "previous"
  const hasMore = found.length > limit
  const data = isBackwards ? found.slice(-limit) : found.slice(0, limit)
  const first = data[0]
  const last = data.at(-1)
  const cursorAt = ({ id, time }: SessionInfoV2, direction: ListAnchor["direction"]) =>
    cursors.encode({ ...criteria, anchor: { id, time: time.created, direction } })
  return {
    data,
    cursor: {
      ...((isBackwards ? hasMore : anchor !== undefined) && first && { previous: cursorAt(first, "previous") }),
      ...((isBackwards || hasMore) && last && { next: cursorAt(last, "next") })
    }
  }
})
