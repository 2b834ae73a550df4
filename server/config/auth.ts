// The credentials that the user gave for model providers, in a file that only she can read.

import { Context, Effect, Schema } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

const text = Schema.String

export const AuthInfo = Schema.Union([
  Schema.Struct({
    type: Schema.Literal("oauth"),
    refresh: text,
    access: text,
    expires: Schema.Natural,
    accountId: Schema.optionalKey(text),
    enterpriseUrl: Schema.optionalKey(text)
  }),
  Schema.Struct({
    type: Schema.Literal("api"),
    key: text,
    metadata: Schema.optionalKey(Schema.Record(text, text))
  }),
  Schema.Struct({ type: Schema.Literal("wellknown"), key: text, token: text })
]).annotate({ identifier: "Auth" })
export type AuthInfo = typeof AuthInfo.Type

export class AuthError extends Schema.TaggedError<AuthError>()("AuthError", {
  message: text,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export class Auth extends Context.Service<
  Auth,
  {
    readonly all: () => Effect.Effect<Readonly<Record<string, AuthInfo>>>
    readonly get: (key: string) => Effect.Effect<AuthInfo | undefined>
    readonly set: (key: string, entry: AuthInfo) => Effect.Effect<void, AuthError>
    readonly remove: (key: string) => Effect.Effect<void, AuthError>
  }
>()("@kestrune/Auth") {
  static readonly node = LayerNode.unbound(Auth)
}
