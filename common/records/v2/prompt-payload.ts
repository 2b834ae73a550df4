// Requests of clients to a session of the second runtime, and the responses.

import { Schema } from "effect"
import { Delivery } from "#common/records/v2/session.ts"
import { Mention } from "#common/records/v2/wire.ts"

const text = Schema.String
const optional = Schema.optionalKey
const mention = optional(Mention)

const File = Schema.Struct({
  uri: text,
  mime: optional(text),
  name: optional(text),
  description: optional(text),
  mention
})

/** Clients of the first generation send the model's identifier as `modelID`. */
export const ModelChoice = Schema.Struct({
  providerID: text,
  id: optional(text),
  modelID: optional(text),
  variant: optional(text)
})

export const promptFields = {
  id: optional(
    text.annotate({
      description:
        'The identifier of the future message, which begins with "msg". A retry with the same one doesn\'t create a second prompt.'
    })
  ),
  agent: optional(text),
  model: optional(ModelChoice),
  variant: optional(text),
  files: optional(Schema.Array(File)),
  delivery: optional(
    Delivery.pick(["steer", "queue"]).annotate({
      description: '"steer" adds the prompt to the next step of the current run, "queue" waits until the run has ended.'
    })
  )
}

export const PromptPayload = Schema.Struct({
  ...promptFields,
  text,
  agents: optional(Schema.Array(Schema.Struct({ name: text, mention })))
})
export type PromptPayload = typeof PromptPayload.Type

/** The response after the server has stored the prompt. */
export const SessionAdmission = Schema.Struct({
  id: text,
  sessionID: text,
  admittedSeq: Schema.Natural,
  timeCreated: Schema.Natural,
  type: Schema.Literals(["user", "compaction"]),
  data: optional(Schema.Struct({ text })),
  delivery: optional(Delivery)
}).annotate({ identifier: "SessionInput" })
export type SessionAdmission = typeof SessionAdmission.Type
