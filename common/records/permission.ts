import { Schema } from "effect"
import { PermissionID, SessionID } from "#common/records/identifier-schema.ts"
import { JsonRecord } from "#common/records/json-schema.ts"

export const PermissionAction = Schema.Literals(["allow", "deny", "ask"])
export type PermissionAction = typeof PermissionAction.Type

/** Both `permission` and `pattern` are wildcard patterns. */
export const PermissionRule = Schema.Struct({
  permission: Schema.String,
  pattern: Schema.String,
  action: PermissionAction
}).annotate({ identifier: "PermissionRule" })
export type PermissionRule = typeof PermissionRule.Type

/** The last matching rule applies. */
export const PermissionRuleset = Schema.Array(PermissionRule).annotate({ identifier: "PermissionRuleset" })
export type PermissionRuleset = typeof PermissionRuleset.Type

const askFields = {
  sessionID: SessionID,
  permission: Schema.String,
  patterns: Schema.Array(Schema.String),
  metadata: JsonRecord,
  always: Schema.Array(Schema.String),
  tool: Schema.optionalKey(Schema.Struct({ messageID: Schema.String, callID: Schema.String }))
}

/** A tool call that waits for the user's permission. */
export const PermissionRequest = Schema.Struct({ id: PermissionID, ...askFields }).annotate({
  identifier: "PermissionRequest"
})
export type PermissionRequest = typeof PermissionRequest.Type

export const PermissionReply = Schema.Literals(["once", "always", "reject"])
export type PermissionReply = typeof PermissionReply.Type
