// The three requests that start a turn: a prompt, a slash command, and a line for the user's shell.

import { Schema } from "effect"
import { prefixes } from "#common/identifier.ts"
import { FileRequest, ModelRef, OutputFormat, RequestPart } from "#common/records/message.ts"

const text = Schema.String
const optional = Schema.optionalKey
const described = <S extends Schema.Top>(schema: S, description: string) => optional(schema.annotate({ description }))
const MessageID = text.check(Schema.isStartingWith(prefixes.message))
const messageID = described(
  MessageID,
  'Any new text that begins with "msg". Sent again with the same one, the request does no work twice: it waits for the turn that runs, or returns the answer that is there.'
)

export const PromptRequest = Schema.Struct({
  messageID,
  model: optional(ModelRef),
  agent: optional(text),
  variant: optional(text),
  tools: optional(Schema.Record(text, Schema.Boolean)),
  system: optional(text),
  format: optional(OutputFormat),
  noReply: described(Schema.Boolean, "Only stores the message, without answering it."),
  parts: Schema.Array(RequestPart)
}).annotate({ identifier: "PromptRequest" })
export type PromptRequest = typeof PromptRequest.Type

export const CommandRequest = Schema.Struct({
  messageID,
  command: text,
  arguments: text.annotate({ description: "The text after the name of the command, as it was typed." }),
  agent: optional(text),
  model: described(text, '"provider/model"'),
  variant: optional(text),
  parts: optional(Schema.Array(FileRequest))
}).annotate({ identifier: "CommandRequest" })
export type CommandRequest = typeof CommandRequest.Type

export const ShellRequest = Schema.Struct({
  messageID: described(
    MessageID,
    'Any new text that begins with "msg". Sent again with the same one, the request is refused.'
  ),
  agent: text,
  model: optional(ModelRef),
  command: text
}).annotate({
  identifier: "ShellRequest"
})
export type ShellRequest = typeof ShellRequest.Type
