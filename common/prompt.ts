// The three ways to begin a turn: a prompt, a slash command, and a line for the user's own shell.

import { Schema } from "effect"
import { prefixes } from "#common/identifier.ts"
import { FileRequest, ModelRef, OutputFormat, RequestPart } from "#common/message.ts"

const text = Schema.String
const optional = Schema.optionalKey
const messageID = optional(text.check(Schema.isStartingWith(prefixes.message)))

export const PromptRequest = Schema.Struct({
  /** Sent again with the same identifier, it is the same message. */
  messageID,
  model: optional(ModelRef),
  agent: optional(text),
  variant: optional(text),
  tools: optional(Schema.Record(text, Schema.Boolean)),
  system: optional(text),
  format: optional(OutputFormat),
  /** The message is only stored. */
  noReply: optional(Schema.Boolean),
  parts: Schema.Array(RequestPart)
}).annotate({ identifier: "PromptRequest" })
export type PromptRequest = typeof PromptRequest.Type

export const CommandRequest = Schema.Struct({
  messageID,
  command: text,
  /** As they were typed behind the name. */
  arguments: text,
  agent: optional(text),
  /** "provider/model" */
  model: optional(text),
  variant: optional(text),
  parts: optional(Schema.Array(FileRequest))
}).annotate({ identifier: "CommandRequest" })
export type CommandRequest = typeof CommandRequest.Type

export const ShellRequest = Schema.Struct({
  messageID,
  agent: text,
  model: optional(ModelRef),
  command: text
}).annotate({
  identifier: "ShellRequest"
})
export type ShellRequest = typeof ShellRequest.Type
