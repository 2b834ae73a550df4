// Schemas of the second generation's settings that the services of both generations read.

import { Schema } from "effect"
import { optional, positiveInt, text, textMap, texts } from "#common/records/config/value.ts"
import { JsonRecord } from "#common/records/json-schema.ts"

/** In milliseconds. */
export const NativeTimeout = Schema.Struct({
  startup: optional(positiveInt),
  request: optional(positiveInt),
  catalog: optional(positiveInt),
  execution: optional(positiveInt)
}).annotate({ identifier: "ConfigV2.MCP.Timeout" })
export type NativeTimeout = typeof NativeTimeout.Type

const NativeOAuth = Schema.Struct({
  client_id: optional(text),
  client_secret: optional(text),
  scope: optional(text),
  callback_port: optional(Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 65_535 }))),
  redirect_uri: optional(text)
}).annotate({ identifier: "ConfigV2.MCP.OAuth" })

const connection = {
  disabled: optional(Schema.Boolean),
  codemode: optional(Schema.Boolean),
  timeout: optional(NativeTimeout)
}

export const NativeServer = Schema.Union([
  Schema.Struct({
    type: Schema.Literal("local"),
    command: texts,
    cwd: optional(text),
    environment: optional(textMap),
    ...connection
  }).annotate({ identifier: "ConfigV2.MCP.Local" }),
  Schema.Struct({
    type: Schema.Literal("remote"),
    url: text,
    headers: optional(textMap),
    oauth: optional(Schema.Union([NativeOAuth, Schema.Literal(false)])),
    ...connection
  }).annotate({ identifier: "ConfigV2.MCP.Remote" })
])
export type NativeServer = typeof NativeServer.Type

const textMatching = (pattern: RegExp) => text.check(Schema.isPattern(pattern))

/** A model with an optional variant: "provider/model#variant", or an object with the three parts. */
export const NativeSelection = Schema.Union([
  textMatching(/^[^/#]+\/[^#]+(#[^#]+)?$/),
  Schema.Struct({
    providerID: textMatching(/^[^/#]+$/),
    model: textMatching(/^[^#]+$/),
    variant: optional(textMatching(/^[^#]+$/))
  })
])
export type NativeSelection = typeof NativeSelection.Type

export const requestFields = { headers: optional(textMap), body: optional(JsonRecord) }

export const NativeAgent = Schema.Struct({
  model: optional(NativeSelection),
  variant: optional(text),
  request: optional(Schema.Struct(requestFields)),
  system: optional(text),
  description: optional(text),
  mode: optional(Schema.Literals(["subagent", "primary", "all"])),
  hidden: optional(Schema.Boolean),
  color: optional(textMatching(/^#[0-9a-fA-F]{6}$/)),
  steps: optional(positiveInt),
  disabled: optional(Schema.Boolean)
})
export type NativeAgent = typeof NativeAgent.Type

export const NativeCommand = Schema.Struct({
  template: text,
  description: optional(text),
  agent: optional(text),
  model: optional(NativeSelection),
  subtask: optional(Schema.Boolean)
})
export type NativeCommand = typeof NativeCommand.Type
