// The ways to sign in to a model provider, as the pages receive them.

import { Schema } from "effect"

const text = Schema.String
const optional = Schema.optionalKey

const question = {
  key: text,
  message: text,
  /** Show this question only if the answer to another one equals, or doesn't equal, this value. */
  when: optional(Schema.Struct({ key: text, op: Schema.Literals(["eq", "neq"]), value: text }))
}

export const ProviderAuthPrompt = Schema.Union([
  Schema.Struct({ type: Schema.Literal("text"), ...question, placeholder: optional(text) }),
  Schema.Struct({
    type: Schema.Literal("select"),
    ...question,
    options: Schema.Array(Schema.Struct({ label: text, value: text, hint: optional(text) }))
  })
])
export type ProviderAuthPrompt = typeof ProviderAuthPrompt.Type

export const ProviderAuthMethod = Schema.Struct({
  type: Schema.Literals(["api", "oauth"]),
  label: text,
  prompts: optional(Schema.Array(ProviderAuthPrompt))
}).annotate({ identifier: "ProviderAuthMethod" })
export type ProviderAuthMethod = typeof ProviderAuthMethod.Type

export const ProviderAuthorization = Schema.Struct({
  url: text,
  /** "auto" completes by itself. For "code", the user must enter the code from the provider's page. */
  method: Schema.Literals(["auto", "code"]),
  instructions: text
}).annotate({ identifier: "ProviderAuthAuthorization" })
export type ProviderAuthorization = typeof ProviderAuthorization.Type

export const ProviderAuthorizeInput = Schema.Struct({
  /** The index in the provider's list of methods. */
  method: Schema.Int,
  inputs: optional(Schema.Record(text, text))
}).annotate({ identifier: "ProviderAuthorizeInput" })
export type ProviderAuthorizeInput = typeof ProviderAuthorizeInput.Type

export const ProviderCallbackInput = Schema.Struct({ method: Schema.Int, code: optional(text) }).annotate({
  identifier: "ProviderCallbackInput"
})
export type ProviderCallbackInput = typeof ProviderCallbackInput.Type

export const ProviderAuthFailure = Schema.Struct({
  name: Schema.Literals([
    "BadRequest",
    "ProviderAuthOauthMissing",
    "ProviderAuthOauthCodeMissing",
    "ProviderAuthOauthCallbackFailed",
    "ProviderAuthValidationFailed"
  ]),
  data: Schema.Struct({
    providerID: optional(text),
    field: optional(text),
    message: optional(text),
    kind: optional(text)
  })
}).annotate({ identifier: "ProviderAuthFailure" })
export type ProviderAuthFailure = typeof ProviderAuthFailure.Type
