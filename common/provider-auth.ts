// How a user signs in to a provider of models, as the pages are told of it.

import { Schema } from "effect"

const text = Schema.String
const optional = Schema.optionalKey

const question = {
  key: text,
  message: text,
  /** Asked only when the answer to another question is, or is not, this value. */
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
  /** "auto" ends by itself; for "code" the user brings back what the provider's page shows her. */
  method: Schema.Literals(["auto", "code"]),
  instructions: text
}).annotate({ identifier: "ProviderAuthAuthorization" })
export type ProviderAuthorization = typeof ProviderAuthorization.Type

export const ProviderAuthorizeInput = Schema.Struct({
  /** The position among the provider's methods. */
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
