// Finds the model that a session uses, with its address and credentials.

import { Context, Effect, Layer, Schema } from "effect"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import type { SessionInfoV2 } from "#common/records/v2/session.ts"
import { ConfigV2, settingsOf } from "#server/config/location/config.ts"
import type { Model } from "#server/llm/model.ts"
import { Catalox } from "#server/provider/catalox/catalox.ts"
import { mayUseEnvironmentKeys } from "#server/provider/registry/environment-key.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Integration, type RenewalFailed } from "#server/provider/v2/integration.ts"
import {
  fromCatalogModel,
  isSupported,
  type UnsupportedApiError,
  type VariantUnavailableError,
  withVariant
} from "#server/provider/v2/route.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

class ModelNotSelectedError extends Schema.TaggedError<ModelNotSelectedError>()(
  "SessionRunnerModel.ModelNotSelectedError",
  { sessionID: Schema.String }
) {
  override get message() {
    return `No model is available for session ${this.sessionID}`
  }
}

class ModelUnavailableError extends Schema.TaggedError<ModelUnavailableError>()(
  "SessionRunnerModel.ModelUnavailableError",
  { providerID: Schema.String, modelID: Schema.String }
) {
  override get message() {
    return `Model unavailable: ${this.providerID}/${this.modelID}`
  }
}

interface ResolvedModel {
  readonly model: Model
  readonly info: ModelV2
}

export class SessionRunnerModel extends Context.Service<
  SessionRunnerModel,
  {
    /** If the session has no model, uses the default one, or else any that is supported. */
    readonly resolve: (
      session: Pick<SessionInfoV2, "id" | "model">
    ) => Effect.Effect<
      ResolvedModel,
      ModelNotSelectedError | ModelUnavailableError | VariantUnavailableError | UnsupportedApiError | RenewalFailed
    >
  }
>()("@kestrune/v2/SessionRunnerModel") {
  static readonly layer = Layer.effect(SessionRunnerModel, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: SessionRunnerModel,
    layer: SessionRunnerModel.layer,
    dependencies: [CatalogV2.node, Catalox.node, ConfigV2.node, Integration.node]
  })
}

function* make() {
  const catalog = yield* CatalogV2
  const catalox = yield* Catalox
  const config = yield* ConfigV2
  const { connection } = yield* Integration

  const chooseModel = Effect.fnUntraced(function* ({ id: sessionID, model }: Pick<SessionInfoV2, "id" | "model">) {
    if (model === undefined) {
      const preferred = yield* catalog.model.default()
      const all = yield* catalog.model.available()
      const chosen = [preferred, ...all].find((one) => one !== undefined && isSupported(one))
      return chosen ?? (yield* new ModelNotSelectedError({ sessionID }))
    }
    const { providerID, id: modelID } = model
    const known = (yield* catalog.model.available()).find((one) => one.providerID === providerID && one.id === modelID)
    return known ?? (yield* new ModelUnavailableError({ providerID, modelID }))
  })

  const credentialOf = Effect.fnUntraced(function* (providerID: string) {
    const provider = yield* catalog.provider.get(providerID)
    const active = yield* connection.active(provider?.integrationID ?? providerID)
    if (active === undefined) return undefined
    const entries = settingsOf(yield* config.entries()).flatMap(({ providers }) => providers?.[providerID] ?? [])
    const env = entries.findLast((entry) => entry.env !== undefined)?.env
    const addresses = entries
      .flatMap((entry) => [entry, ...Object.values(entry.models ?? {})])
      .flatMap(({ api, request }) => [api !== undefined && "url" in api && api.url, request?.body?.["baseURL"]])
    const sources = { feed: yield* catalox.get(), environment: process.env }
    const mayUse = active.type !== "env" || mayUseEnvironmentKeys(sources, providerID, { env, addresses })
    return mayUse ? yield* connection.resolve(active) : undefined
  })

  return SessionRunnerModel.of({
    resolve: Effect.fn("SessionRunnerModel.resolve")(function* (session) {
      const info = yield* chooseModel(session)
      const credential = yield* credentialOf(info.providerID)
      return { model: yield* fromCatalogModel(yield* withVariant(info, session.model?.variant), credential), info }
    })
  })
}
