import { Schema } from "effect"
import { optional, text, texts } from "#common/records/config/value.ts"

export const ConfigIssue = Schema.Struct({ message: text, path: texts, line: optional(Schema.Number) })

/** The error of a file that defines an agent, a command or a skill, and was left out because of it. */
export const ConfigProblem = Schema.Struct({
  name: Schema.Literals(["ConfigFrontmatterError", "ConfigInvalidError"]),
  data: Schema.Struct({ path: text, message: optional(text), issues: optional(Schema.Array(ConfigIssue)) })
}).annotate({ identifier: "ConfigProblem" })
export type ConfigProblem = typeof ConfigProblem.Type
