import { Schema } from "effect"
import { SessionModel } from "#common/records/session.ts"

const optional = Schema.optionalKey

/** A prompt that the user runs by its name. */
export const CommandInfoV2 = Schema.Struct({
  name: Schema.String,
  template: Schema.String,
  description: optional(Schema.String),
  agent: optional(Schema.String),
  model: optional(SessionModel),
  subtask: optional(Schema.Boolean)
}).annotate({ identifier: "CommandV2.Info" })
export type CommandInfoV2 = typeof CommandInfoV2.Type
