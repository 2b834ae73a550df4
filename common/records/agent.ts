import { Schema } from "effect"
import { JsonRecord } from "#common/records/json-schema.ts"
import { ModelRef } from "#common/records/message.ts"
import { PermissionRuleset } from "#common/records/permission.ts"

/** A named role for a session: its prompt, its model and its permissions. */
export const AgentInfo = Schema.Struct({
  name: Schema.String,
  description: Schema.optionalKey(Schema.String),
  mode: Schema.Literals(["subagent", "primary", "all"]),
  native: Schema.optionalKey(Schema.Boolean),
  hidden: Schema.optionalKey(Schema.Boolean),
  topP: Schema.optionalKey(Schema.Finite),
  temperature: Schema.optionalKey(Schema.Finite),
  color: Schema.optionalKey(Schema.String),
  permission: PermissionRuleset,
  model: Schema.optionalKey(ModelRef),
  variant: Schema.optionalKey(Schema.String),
  prompt: Schema.optionalKey(Schema.String),
  options: JsonRecord,
  steps: Schema.optionalKey(Schema.Finite)
}).annotate({ identifier: "Agent" })
export type AgentInfo = typeof AgentInfo.Type
