// A prompt in the second runtime.

import { Schema } from "effect"

const text = Schema.String
const optional = Schema.optionalKey

/** Where the text of the prompt mentions an attachment. */
const Source = Schema.Struct({ start: Schema.Finite, end: Schema.Finite, text }).annotate({
  identifier: "Prompt.Source"
})

export const FileAttachment = Schema.Struct({
  uri: text,
  mime: text,
  name: optional(text),
  description: optional(text),
  source: optional(Source)
}).annotate({ identifier: "Prompt.FileAttachment" })
export type FileAttachment = typeof FileAttachment.Type

export const AgentAttachment = Schema.Struct({ name: text, source: optional(Source) }).annotate({
  identifier: "Prompt.AgentAttachment"
})

export const Prompt = Schema.Struct({
  text,
  files: optional(Schema.Array(FileAttachment)),
  agents: optional(Schema.Array(AgentAttachment))
}).annotate({ identifier: "Prompt" })
export type Prompt = typeof Prompt.Type

export const isSamePrompt = Schema.toEquivalence(Prompt)
