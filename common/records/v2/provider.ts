// Providers and models of a location, and the ways to sign in to them. A selected model is a `SessionModel`.

import { Schema } from "effect"
import { JsonRecord } from "#common/records/json-schema.ts"
import { ProviderAuthPrompt } from "#common/records/provider-auth.ts"

const text = Schema.String
const texts = Schema.Array(text)
const textMap = Schema.Record(text, text)
const optional = Schema.optionalKey
const kind = <const Type extends string>(type: Type) => ({ type: Schema.Literal(type) })

/** `package` is a provider package of the toolkit, and `settings` are its options. */
const aisdk = { ...kind("aisdk"), package: text, url: optional(text), settings: optional(JsonRecord) }
const native = { ...kind("native"), url: optional(text), settings: JsonRecord }

/** Headers and body members that are added to every request. */
const request = { headers: textMap, body: JsonRecord }

export const ProviderApi = Schema.Union([Schema.Struct(aisdk), Schema.Struct(native)]).annotate({
  identifier: "Provider.Api"
})
export type ProviderApi = typeof ProviderApi.Type

export const ProviderV2 = Schema.Struct({
  id: text,
  /** The integration with its credentials. By default, the one with the provider's own id. */
  integrationID: optional(text),
  name: text,
  disabled: optional(Schema.Boolean),
  api: ProviderApi,
  request: Schema.Struct(request).annotate({ identifier: "Provider.Request" })
}).annotate({ identifier: "ProviderV2.Info" })
export type ProviderV2 = typeof ProviderV2.Type

export const emptyProvider = (id: string): ProviderV2 => ({
  id,
  name: id,
  api: { type: "native", settings: {} },
  request: { headers: {}, body: {} }
})

/** Prices per million tokens. A price with a tier applies to requests with more tokens than its size. */
export const ModelCost = Schema.Struct({
  tier: optional(Schema.Struct({ ...kind("context"), size: Schema.Int })),
  input: Schema.Finite,
  output: Schema.Finite,
  cache: Schema.Struct({ read: Schema.Finite, write: Schema.Finite })
}).annotate({ identifier: "Model.Cost" })
export type ModelCost = typeof ModelCost.Type

export const ModelV2 = Schema.Struct({
  id: text,
  providerID: text,
  family: optional(text),
  name: text,
  /** `id` is the provider's own name of the model. */
  api: Schema.Union([Schema.Struct({ id: text, ...aisdk }), Schema.Struct({ id: text, ...native })]).annotate({
    identifier: "Model.Api"
  }),
  /** `input` and `output` list types of content: "text", "image", "audio", "video", "pdf". */
  capabilities: Schema.Struct({ tools: Schema.Boolean, input: texts, output: texts }).annotate({
    identifier: "Model.Capabilities"
  }),
  /** `variant` is the default variant. */
  request: Schema.Struct({ ...request, variant: optional(text) }),
  variants: Schema.Array(Schema.Struct({ id: text, ...request })),
  /** 0 if unknown. */
  time: Schema.Struct({ released: Schema.Finite }),
  /** The first entry contains the base prices. */
  cost: Schema.Array(ModelCost),
  status: Schema.Literals(["alpha", "beta", "deprecated", "active"]),
  enabled: Schema.Boolean,
  /** In tokens. */
  limit: Schema.Struct({ context: Schema.Int, input: optional(Schema.Int), output: Schema.Int })
}).annotate({ identifier: "ModelV2.Info" })
export type ModelV2 = typeof ModelV2.Type

export const emptyModel = (providerID: string, id: string): ModelV2 => ({
  id,
  providerID,
  name: id,
  api: { id, type: "native", settings: {} },
  capabilities: { tools: false, input: [], output: [] },
  request: { headers: {}, body: {} },
  variants: [],
  time: { released: 0 },
  cost: [],
  status: "active",
  enabled: true,
  limit: { context: 0, output: 0 }
})

export const OAuthMethod = Schema.Struct({
  id: text,
  ...kind("oauth"),
  label: text,
  prompts: optional(Schema.Array(ProviderAuthPrompt))
}).annotate({ identifier: "Integration.OAuthMethod" })
export type OAuthMethod = typeof OAuthMethod.Type

/** "env" lists environment variables that may contain a key. */
export const IntegrationMethod = Schema.Union([
  OAuthMethod,
  Schema.Struct({ ...kind("key"), label: optional(text) }).annotate({ identifier: "Integration.KeyMethod" }),
  Schema.Struct({ ...kind("env"), names: texts }).annotate({ identifier: "Integration.EnvMethod" })
]).annotate({ identifier: "Integration.Method" })
export type IntegrationMethod = typeof IntegrationMethod.Type

/** A stored credential, or an environment variable that is set. */
export const Connection = Schema.Union([
  Schema.Struct({ ...kind("credential"), id: text, label: text }),
  Schema.Struct({ ...kind("env"), name: text })
]).annotate({ identifier: "Connection" })
export type Connection = typeof Connection.Type

/** A service that the user can sign in to, usually a model provider. */
export const IntegrationRef = Schema.Struct({ id: text, name: text }).annotate({ identifier: "Integration.Ref" })
export type IntegrationRef = typeof IntegrationRef.Type

export const IntegrationInfo = Schema.Struct({
  id: text,
  name: text,
  methods: Schema.Array(IntegrationMethod),
  connections: Schema.Array(Connection)
}).annotate({ identifier: "Integration.Info" })
export type IntegrationInfo = typeof IntegrationInfo.Type

/** Answers to the prompts of an OAuth method, by their keys. */
export const IntegrationInputs = textMap.annotate({ identifier: "Integration.Inputs" })
export type IntegrationInputs = typeof IntegrationInputs.Type

/** In milliseconds since the epoch. */
const time = Schema.Struct({ created: Schema.Finite, expires: Schema.Finite })

/** A sign-in that was started. The user continues it at `url`. */
export const IntegrationAttempt = Schema.Struct({
  attemptID: text,
  url: text,
  instructions: text,
  /** "auto" completes by itself. For "code", the user must enter the code from the provider's page. */
  mode: Schema.Literals(["auto", "code"]),
  time
}).annotate({ identifier: "Integration.Attempt" })
export type IntegrationAttempt = typeof IntegrationAttempt.Type

export const IntegrationAttemptStatus = Schema.Union([
  Schema.Struct({ status: Schema.Literal("pending"), time }),
  Schema.Struct({ status: Schema.Literal("complete"), time }),
  Schema.Struct({ status: Schema.Literal("failed"), message: text, time }),
  Schema.Struct({ status: Schema.Literal("expired"), time })
]).annotate({ identifier: "Integration.AttemptStatus" })
export type IntegrationAttemptStatus = typeof IntegrationAttemptStatus.Type

/** `methodID` is the method that has issued the tokens and can renew them. It may store any other members. */
export const OAuthCredential = Schema.StructWithRest(
  Schema.Struct({
    ...kind("oauth"),
    methodID: text,
    access: optional(text),
    refresh: optional(text),
    /** In milliseconds since the epoch. */
    expires: optional(Schema.Finite)
  }),
  [Schema.Record(text, Schema.Unknown)]
).annotate({ identifier: "Credential.OAuth" })
export type OAuthCredential = typeof OAuthCredential.Type

/** `metadata` is added to the body of every request. */
const KeyCredential = Schema.Struct({ ...kind("key"), key: text, metadata: optional(textMap) }).annotate({
  identifier: "Credential.Key"
})

export const CredentialValue = Schema.Union([OAuthCredential, KeyCredential])
export type CredentialValue = typeof CredentialValue.Type
