// Maps a session's record to its row in the table "session".

import { Schema } from "effect"
import { parseJson } from "#common/json.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import { PermissionRuleset } from "#common/records/permission.ts"
import { EmptyTokens, FileDiff, type Session, SessionModel, SessionRevert } from "#common/records/session.ts"

type Nullable<Value> = Value | null

/** Objects and arrays are stored as JSON. */
export interface SessionRow {
  readonly id: string
  readonly project_id: string
  readonly workspace_id: Nullable<string>
  readonly parent_id: Nullable<string>
  readonly slug: string
  readonly directory: string
  /**
   * Null in this and the other nullable columns means that the record lacks the member, and
   * fromRow then leaves the member out.
   */
  readonly path: Nullable<string>
  readonly title: string
  readonly version: string
  readonly share_url: Nullable<string>
  /**
   * The three counts are stored apart from the diffs. Together they also tell whether there is a
   * summary: if all are null, summaryOf returns none.
   */
  readonly summary_additions: Nullable<number>
  readonly summary_deletions: Nullable<number>
  readonly summary_files: Nullable<number>
  readonly summary_diffs: Nullable<string>
  readonly metadata: Nullable<string>
  readonly cost: number
  readonly tokens_input: number
  readonly tokens_output: number
  readonly tokens_reasoning: number
  readonly tokens_cache_read: number
  readonly tokens_cache_write: number
  readonly revert: Nullable<string>
  readonly permission: Nullable<string>
  readonly agent: Nullable<string>
  readonly model: Nullable<string>
  readonly time_created: number
  readonly time_updated: number
  readonly time_compacting: Nullable<number>
  readonly time_archived: Nullable<number>
}

/**
 * fromRow is the reverse and has to be changed together with this. The way back isn't exact for
 * cost and tokens: their columns can't be null, so a record without a cost is read back with cost
 * 0, and one without tokens with the counts of EmptyTokens.
 */
export function toRow(session: Session): SessionRow {
  const { summary, tokens = EmptyTokens, time } = session
  return {
    id: session.id,
    project_id: session.projectID,
    workspace_id: session.workspaceID ?? null,
    parent_id: session.parentID ?? null,
    slug: session.slug,
    directory: session.directory,
    path: session.path ?? null,
    title: session.title,
    version: session.version,
    share_url: session.share?.url ?? null,
    summary_additions: summary?.additions ?? null,
    summary_deletions: summary?.deletions ?? null,
    summary_files: summary?.files ?? null,
    summary_diffs: toText(summary?.diffs),
    metadata: toText(session.metadata),
    cost: session.cost ?? 0,
    tokens_input: tokens.input,
    tokens_output: tokens.output,
    tokens_reasoning: tokens.reasoning,
    tokens_cache_read: tokens.cache.read,
    tokens_cache_write: tokens.cache.write,
    revert: toText(session.revert),
    permission: toText(session.permission),
    agent: session.agent ?? null,
    model: toText(session.model),
    time_created: time.created,
    time_updated: time.updated,
    time_compacting: time.compacting ?? null,
    time_archived: time.archived ?? null
  }
}

export const fromRow = (row: SessionRow): Session => ({
  id: row.id,
  slug: row.slug,
  projectID: row.project_id,
  ...optionalMember("workspaceID", row.workspace_id),
  directory: row.directory,
  ...optionalMember("path", row.path),
  ...optionalMember("parentID", row.parent_id),
  title: row.title,
  ...optionalMember("agent", row.agent),
  ...optionalMember("model", modelFrom(row.model)),
  version: row.version,
  ...optionalMember("summary", summaryOf(row)),
  cost: row.cost,
  tokens: {
    input: row.tokens_input,
    output: row.tokens_output,
    reasoning: row.tokens_reasoning,
    cache: { read: row.tokens_cache_read, write: row.tokens_cache_write }
  },
  ...optionalMember("share", row.share_url ? { url: row.share_url } : null),
  ...optionalMember("metadata", metadataFrom(row.metadata)),
  time: {
    created: row.time_created,
    updated: row.time_updated,
    ...optionalMember("compacting", row.time_compacting),
    ...optionalMember("archived", row.time_archived)
  },
  ...optionalMember("permission", rulesFrom(row.permission)),
  ...optionalMember("revert", revertFrom(row.revert))
})

/**
 * Joins the summary columns into one object, or returns null so that fromRow omits the member.
 */
function summaryOf(row: SessionRow) {
  const { summary_additions: additions, summary_deletions: deletions, summary_files: files } = row
  // Compares with null because 0 is a real count: a stored 0, 0, 0 is still a summary. One count
  // is enough, so 3, null, null becomes 3 additions, 0 deletions and 0 files.
  if (additions === null && deletions === null && files === null) return null
  // Damaged diffs are read as null, so they cost only the list and the counts survive.
  const diffs = diffsFrom(row.summary_diffs)
  return { additions: additions ?? 0, deletions: deletions ?? 0, files: files ?? 0, ...optionalMember("diffs", diffs) }
}

/**
 * JSON.stringify returns undefined for undefined, which isn't a column value, hence the null. An
 * empty array is stored as "[]" and stays distinct from an absent one.
 */
const toText = (value: unknown) => (value === undefined ? null : JSON.stringify(value))

/** Replaces a damaged column, so that the conversation and the list that contains it can still be read. */
const makeColumnReader =
  <Value>(schema: Schema.Schema<Value>, ifDamaged: Value | null = null) =>
  (text: string | null) => {
    // A column that was never set isn't damaged. Without this check a session that has no rules
    // would get the fallback of rulesFrom and be denied everything.
    if (text === null) return null
    const value = parseJson(text)
    // The text "null" counts as absent, not as damaged. Schema.is only checks, so a matching value
    // is returned just as it was parsed. The model "[]" doesn't match its schema and becomes null,
    // while the permission "[{" becomes the rule that denies everything.
    return value === null || Schema.is(schema)(value) ? value : ifDamaged
  }

/**
 * Without a second argument a damaged column is read as null, so the session merely loses that
 * member.
 */
const modelFrom = makeColumnReader(SessionModel)
const metadataFrom = makeColumnReader(JsonRecord)
const revertFrom = makeColumnReader(SessionRevert)
/**
 * The schema covers the whole array, so a single entry that doesn't match drops all diffs.
 */
const diffsFrom = makeColumnReader(Schema.Array(FileDiff))
/**
 * Unreadable rules may have denied something, so everything is denied. A fork of the conversation starts without them.
 */
const rulesFrom = makeColumnReader(PermissionRuleset, [{ permission: "*", pattern: "*", action: "deny" }])

/** Returns an object with this member, or an empty one if the value is null. */
const optionalMember = <const Name extends string, Value>(name: Name, value: Value | null) =>
  (value === null ? {} : { [name]: value }) as { readonly [_ in Name]?: Value }
