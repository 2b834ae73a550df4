import { Schema } from "effect"
import { JsonRecord } from "#common/records/json-schema.ts"
import { SessionModel } from "#common/records/session.ts"
import { PermissionRulesetV2 } from "#common/records/v2/permission.ts"

const text = Schema.String
const optional = Schema.optionalKey

/** A named role for a session: its system prompt, its model and its permissions. */
export const AgentInfoV2 = Schema.Struct({
  id: text,
  description: optional(text),
  mode: Schema.Literals(["subagent", "primary", "all"]),
  hidden: optional(Schema.Boolean),
  color: optional(text),
  /** The maximum number of steps in a run. */
  steps: optional(Schema.Finite),
  model: optional(SessionModel),
  /** Added to every request of the agent to its model. */
  request: Schema.Struct({ headers: Schema.Record(text, text), body: JsonRecord }),
  system: optional(text),
  permissions: PermissionRulesetV2
}).annotate({ identifier: "AgentV2.Info" })
export type AgentInfoV2 = typeof AgentInfoV2.Type
