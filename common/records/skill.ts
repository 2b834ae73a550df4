import { Schema } from "effect"

/** Instructions that the agent loads when their description fits the task. */
export const SkillInfo = Schema.Struct({
  name: Schema.String,
  description: Schema.optionalKey(Schema.String),
  slash: Schema.optionalKey(Schema.Boolean),
  /** The path of the skill's file, or `builtInLocation`. */
  location: Schema.String,
  content: Schema.String
}).annotate({ identifier: "Skill" })
export type SkillInfo = typeof SkillInfo.Type

export const builtInLocation = "<built-in>"
