// The messages of the second runtime as "/api/" returns them. The names are those that clients of this API expect.

import { Schema } from "effect"
import { JsonRecord } from "#common/records/json-schema.ts"
import { SessionModel, TokenUsage } from "#common/records/session.ts"
import { ProviderMetadata, SessionError, ToolContent } from "#common/records/v2/message.ts"

/**
 * The shorthand `text` in the structs below makes this constant's name the name of a required
 * string member too, so renaming it would rename a member of the messages.
 */
const text = Schema.String
/**
 * The key may be missing, but a key that is present with the value `undefined` is refused.
 */
const optional = Schema.optionalKey
const Time = Schema.Natural

export const Mention = Schema.Struct({ text, start: Schema.Finite, end: Schema.Finite })
export type Mention = typeof Mention.Type

/**
 * The schema doesn't tie `data` to the source, so a reader must expect an inline file that lacks
 * it.
 */
const WireFile = Schema.Struct({
  mime: text,
  name: optional(text),
  description: optional(text),
  /** A file inside its message has the source "inline", and its content in `data` as Base64. */
  source: Schema.Union([
    Schema.Struct({ type: Schema.Literal("uri"), uri: text }),
    Schema.Struct({ type: Schema.Literal("inline") })
  ]),
  data: optional(text),
  mention: optional(Mention)
})
export type WireFile = typeof WireFile.Type

const WireAgent = Schema.Struct({ name: text, mention: optional(Mention) })

/**
 * The `const` parameters keep a literal such as "user" from widening to string, so that `type`
 * tells the members of the union apart. `fields` is spread last: a field named `id` or `type`
 * would replace the shared one.
 */
const messageSchema = <const Type extends string, const Fields extends Schema.Struct.Fields>(
  type: Type,
  fields: Fields
) => Schema.Struct({ id: text, type: Schema.Literal(type), ...fields })
const created = Schema.Struct({ created: Time })
const span = Schema.Struct({ created: Time, completed: optional(Time) })

/**
 * Plain fields rather than a schema, so that each state after "streaming" can spread them. Both
 * are required there, even if a tool failed or has returned nothing yet.
 */
const output = { metadata: JsonRecord, content: Schema.Array(ToolContent) }
/**
 * `status` decides the type of `input`: a string while streaming, an object in the other states.
 * Code has to check it before it reads a member of the input.
 */
const WireToolState = Schema.Union([
  /** `input` is the partial text. */
  Schema.Struct({ status: Schema.Literal("streaming"), input: text }),
  Schema.Struct({ status: Schema.Literal("running"), input: JsonRecord, ...output }),
  Schema.Struct({
    status: Schema.Literal("completed"),
    input: JsonRecord,
    ...output,
    outputPaths: optional(Schema.Array(text))
  }),
  Schema.Struct({ status: Schema.Literal("error"), input: JsonRecord, error: SessionError, ...output })
])

/**
 * The times are independent of `state`: a tool with the status "completed" passes without
 * `time.completed`.
 */
const WireTool = Schema.Struct({
  type: Schema.Literal("tool"),
  id: text,
  name: text,
  time: Schema.Struct({ created: Time, ran: optional(Time), completed: optional(Time) }),
  state: WireToolState,
  providerState: optional(ProviderMetadata),
  providerResultState: optional(ProviderMetadata)
})
export type WireTool = typeof WireTool.Type

const WireItem = Schema.Union([
  Schema.Struct({ type: Schema.Literal("text"), text, time: optional(span) }),
  Schema.Struct({ type: Schema.Literal("reasoning"), text, state: optional(ProviderMetadata), time: optional(span) }),
  WireTool
])
export type WireItem = typeof WireItem.Type

const WireAssistant = messageSchema("assistant", {
  agent: text,
  model: SessionModel,
  content: Schema.Array(WireItem),
  error: optional(SessionError),
  cost: optional(Schema.Finite),
  tokens: optional(TokenUsage),
  finish: optional(text),
  time: span
})

/**
 * `exit` isn't tied to the status "exited", so the status alone doesn't prove that there is a
 * code.
 */
const WireShell = messageSchema("shell", {
  command: text,
  shellID: text,
  status: Schema.Literals(["running", "exited"]),
  output: Schema.Struct({ output: text, truncated: Schema.Boolean }),
  exit: optional(Schema.Int),
  time: span
})

const WireUser = messageSchema("user", {
  text,
  files: optional(Schema.Array(WireFile)),
  agents: optional(Schema.Array(WireAgent)),
  time: created
})

/**
 * A message is matched by its literal `type`, so one of a type that isn't listed here fails to
 * decode. A new kind of message needs a member in this union.
 */
export const WireMessage = Schema.Union([
  WireUser,
  messageSchema("synthetic", { text, description: optional(text), time: created }),
  messageSchema("system", { text, time: created }),
  WireShell,
  WireAssistant,
  messageSchema("compaction", { reason: text, summary: text, time: created }),
  messageSchema("agent-switched", { agent: text, time: created }),
  messageSchema("model-switched", { model: SessionModel, time: created })
]).annotate({ identifier: "SessionMessage" })
export type WireMessage = typeof WireMessage.Type

/** The server's description of the API has the data of each type. */
export const WireEvent = Schema.Struct({
  id: text,
  type: text,
  created: Time,
  data: Schema.Unknown,
  metadata: optional(JsonRecord),
  /** The place of a stored event among those of its conversation. */
  durable: optional(Schema.Struct({ aggregateID: text, seq: Schema.Natural, version: Schema.Natural })),
  location: optional(Schema.Struct({ directory: text, workspaceID: optional(text) }))
})
/**
 * Unlike a message, an event of an unknown `type` passes, and its `data` stays `unknown` until the
 * reader has checked it.
 */
export type WireEvent = typeof WireEvent.Type
