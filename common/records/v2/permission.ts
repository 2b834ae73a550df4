import { Schema } from "effect"
import { PermissionID, SessionID } from "#common/records/identifier-schema.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import { PermissionAction, PermissionReply } from "#common/records/permission.ts"

const text = Schema.String
const texts = Schema.Array(text)
const optional = Schema.optionalKey

/** Both `action` and `resource` are wildcard patterns. */
const PermissionRuleV2 = Schema.Struct({ action: text, resource: text, effect: PermissionAction }).annotate({
  identifier: "PermissionV2.Rule"
})
export const PermissionRulesetV2 = Schema.Array(PermissionRuleV2).annotate({ identifier: "PermissionV2.Ruleset" })
export type PermissionRulesetV2 = typeof PermissionRulesetV2.Type

const askFields = {
  sessionID: SessionID,
  action: text,
  resources: texts,
  /** The resources that the answer "always" approves permanently. */
  save: optional(texts),
  metadata: optional(JsonRecord),
  source: optional(
    Schema.Struct({ type: Schema.Literal("tool"), messageID: text, callID: text }).annotate({
      identifier: "PermissionV2.Source"
    })
  )
}

export const PermissionRequestV2 = Schema.Struct({ id: PermissionID, ...askFields }).annotate({
  identifier: "PermissionV2.Request"
})
export type PermissionRequestV2 = typeof PermissionRequestV2.Type

export const PermissionAssertInput = Schema.Struct({ id: optional(PermissionID), ...askFields, agent: optional(text) })
export type PermissionAssertInput = typeof PermissionAssertInput.Type

export const PermissionAskResult = Schema.Struct({ id: PermissionID, effect: PermissionAction })
export type PermissionAskResult = typeof PermissionAskResult.Type

export const PermissionRepliedV2 = Schema.Struct({
  sessionID: SessionID,
  requestID: PermissionID,
  reply: PermissionReply
})

/** A resource that the user has approved permanently for a project. */
export const SavedPermission = Schema.Struct({ id: text, projectID: text, action: text, resource: text }).annotate({
  identifier: "PermissionSaved.Info"
})
export type SavedPermission = typeof SavedPermission.Type
