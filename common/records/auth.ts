// The credentials for a model provider.

import { Schema } from "effect"

const text = Schema.String

export const AuthInfo = Schema.Union([
  Schema.Struct({
    type: Schema.Literal("oauth"),
    refresh: text,
    access: text,
    expires: Schema.Natural,
    accountId: Schema.optionalKey(text),
    enterpriseUrl: Schema.optionalKey(text)
  }).annotate({ identifier: "OAuth" }),
  Schema.Struct({
    type: Schema.Literal("api"),
    key: text,
    metadata: Schema.optionalKey(Schema.Record(text, text))
  }).annotate({ identifier: "ApiAuth" }),
  Schema.Struct({ type: Schema.Literal("wellknown"), key: text, token: text }).annotate({ identifier: "WellKnownAuth" })
]).annotate({ identifier: "Auth" })
export type AuthInfo = typeof AuthInfo.Type
