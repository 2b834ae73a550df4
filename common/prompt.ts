// The three requests that start a turn: a prompt, a slash command, and a line for the user's shell.

import { Schema } from "effect"
import { prefixes } from "#common/identifier.ts"
import { FileRequest, ModelRef, OutputFormat, RequestPart } from "#common/message.ts"

const text = Schema.String
const optional = Schema.optionalKey
const messageID = optional(text.check(Schema.isStartingWith(prefixes.message)))

export const PromptRequest = Schema.Struct({
  /** A retry with the same identifier doesn't create a second message. */
  messageID,
  model: optional(ModelRef),
  agent: optional(text),
  variant: optional(text),
  tools: optional(Schema.Record(text, Schema.Boolean)),
  system: optional(text),
  format: optional(OutputFormat),
  /** Only stores the message, without answering it. */
  noReply: optional(Schema.Boolean),
  parts: Schema.Array(RequestPart)
}).annotate({ identifier: "PromptRequest" })
export type PromptRequest = typeof PromptRequest.Type

export const CommandRequest = Schema.Struct({
  messageID,
  command: text,
  /** The text after the name of the command, as it was typed. */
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
