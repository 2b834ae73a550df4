import { Schema } from "effect"

const text = Schema.String

/** A prompt that the user runs by typing "/" and its name. */
export const CommandInfo = Schema.Struct({
  name: text,
  description: Schema.optionalKey(text),
  agent: Schema.optionalKey(text),
  /** "provider/model". */
  model: Schema.optionalKey(text),
  source: Schema.optionalKey(Schema.Literals(["command", "mcp", "skill"])),
  /** Empty for a prompt of an MCP server, which is fetched each time the command runs. */
  template: text,
  subtask: Schema.optionalKey(Schema.Boolean),
  /** The placeholders in the template. */
  hints: Schema.Array(text)
}).annotate({ identifier: "Command" })
export type CommandInfo = typeof CommandInfo.Type
