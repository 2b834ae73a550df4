// What a user can sign in to, and with what she has: mostly providers of models. Plugins declare the ways to do it.

import { Clock, Context, Effect, Layer, Schema } from "effect"
import { Event } from "#common/event.ts"
import type {
  Connection,
  CredentialValue,
  IntegrationAttempt,
  IntegrationAttemptStatus,
  IntegrationInfo,
  IntegrationInputs,
  OAuthCredential
} from "#common/v2/provider.ts"
import type { IntegrationDraft, OAuthImplementation } from "#server/config/v2/plugin/provider-host.ts"
import { isSensitiveName } from "#server/llm/sensitive-name.ts"
import { Credential, type CredentialInfo, decodeOAuth } from "#server/provider/v2/credential.ts"
import { type AttemptFailed, type CodeRequired, makeAttempts } from "#server/provider/v2/integration/attempts.ts"
import { integrationDraft, type IntegrationValue } from "#server/provider/v2/integration/draft.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"
import { currentToken } from "#server/runtime/rotating-token.ts"

/** The user's token has run out, and the provider gave no new one. */
export class RenewalFailed extends Schema.TaggedError<RenewalFailed>()("Integration.RenewalFailed", {
  integrationID: Schema.String,
  message: Schema.String
}) {}

interface Target {
  readonly integrationID: string
  /** Names the credential to the user. */
  readonly label?: string | undefined
}

export class Integration extends Context.Service<
  Integration,
  Registry<IntegrationDraft> & {
    /** Also what nobody declares, if there is a credential for it. */
    readonly list: () => Effect.Effect<readonly IntegrationInfo[]>
    readonly get: (integrationID: string) => Effect.Effect<IntegrationInfo | undefined>
    readonly connection: {
      readonly key: (input: Target & { readonly key: string }) => Effect.Effect<void>
      /** Begins a sign-in. It fails with what the method fails with. */
      readonly oauth: (
        input: Target & { readonly methodID: string; readonly inputs: IntegrationInputs }
      ) => Effect.Effect<IntegrationAttempt, unknown>
      /** The one to use: the newest credential, else a variable of the environment. */
      readonly active: (integrationID: string) => Effect.Effect<Connection | undefined>
      /** Renews a token that is about to run out. Nothing for a connection that is gone. */
      readonly resolve: (connection: Connection) => Effect.Effect<CredentialValue | undefined, RenewalFailed>
      readonly rename: (credentialID: string, label: string) => Effect.Effect<void, NotFoundError>
      readonly remove: (credentialID: string) => Effect.Effect<void, NotFoundError>
    }
    readonly attempt: {
      readonly status: (attemptID: string) => Effect.Effect<IntegrationAttemptStatus | undefined>
      readonly complete: (input: {
        readonly attemptID: string
        readonly code?: string | undefined
      }) => Effect.Effect<void, CodeRequired | AttemptFailed>
      readonly cancel: (attemptID: string) => Effect.Effect<void>
    }
  }
>()("@kestrune/v2/Integration") {
  static readonly layer = Layer.effect(Integration, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: Integration,
    layer: Integration.layer,
    dependencies: [Credential.node, EventV2.node, Location.node]
  })
}

/** No request should be under way when its token runs out. */
const spareMs = 60_000

function* make() {
  const credentials = yield* Credential
  const events = yield* EventV2
  const location = yield* Location
  const attempts = yield* makeAttempts
  const { get, transform, reload } = State.create<IntegrationValue, IntegrationDraft>({
    initial: () => new Map(),
    draft: integrationDraft
  })

  const infoOf = (id: string, stored: readonly CredentialInfo[]): IntegrationInfo => {
    const { ref = { id, name: id }, methods = [] } = get().get(id) ?? {}
    const variables = methods.flatMap((method) => (method.type === "env" ? method.names : []))
    const connections: readonly Connection[] = [
      ...stored.toReversed().map(({ id, label }) => ({ type: "credential" as const, id, label })),
      ...variables.filter((name) => process.env[name]).map((name) => ({ type: "env" as const, name }))
    ]
    return { ...ref, methods, connections }
  }

  const find = (id: string) =>
    Effect.map(credentials.list(id), (stored) => (stored.length > 0 || get().has(id) ? infoOf(id, stored) : undefined))

  const announce = events.publish(Event.IntegrationUpdated, {}, { location })
  const connect = Effect.fnUntraced(function* ({ integrationID, label }: Target, value: CredentialValue) {
    yield* credentials.create({ integrationID, label, value })
    // What is stored has happened, whatever a listener makes of it.
    yield* events
      .publish(Event.ConnectionUpdated, { integrationID }, { location })
      .pipe(Effect.andThen(announce), Effect.ignoreCause({ log: "Warn" }))
  })

  const change = Effect.fnUntraced(function* (credentialID: string, work: Effect.Effect<void>) {
    const known = yield* credentials.get(credentialID)
    if (known === undefined) return yield* new NotFoundError({ message: `Credential not found: ${credentialID}` })
    yield* work
    yield* announce
  })

  const renew = Effect.fnUntraced(
    function* ({ id, value }: CredentialInfo, refresh: NonNullable<OAuthImplementation["refresh"]>) {
      const old = value as OAuthCredential
      // Not every provider gives a new refresh token each time.
      const renewed = yield* decodeOAuth({ ...old, ...(yield* refresh(old)), methodID: old.methodID })
      yield* credentials.update(id, { value: renewed })
      return renewed
    },
    (renewing, { integrationID }) =>
      Effect.mapError(renewing, (error) => {
        const message = `The sign-in to ${infoOf(integrationID, []).name} could not be renewed: ${errorMessage(error)}`
        return new RenewalFailed({ integrationID, message })
      })
  )

  const look = Effect.fnUntraced(function* (credentialID: string) {
    const stored = yield* credentials.get(credentialID)
    if (stored?.value.type !== "oauth") return { token: stored?.value }
    const { integrationID, value } = stored
    const isRunningOut = (value.expires ?? Infinity) - (yield* Clock.currentTimeMillis) < spareMs
    const refresh = isRunningOut ? get().get(integrationID)?.implementations.get(value.methodID)?.refresh : undefined
    return { token: value, exchange: refresh && renew(stored, refresh) }
  })

  return Integration.of({
    transform,
    reload,
    list: Effect.fn("Integration.list")(function* () {
      const stored = Map.groupBy(yield* credentials.all(), ({ integrationID }) => integrationID)
      return [...new Set([...get().keys(), ...stored.keys()])].map((id) => infoOf(id, stored.get(id) ?? []))
    }),
    get: Effect.fn("Integration.get")(find),

    connection: {
      key: Effect.fn("Integration.connection.key")(({ key, ...target }) => connect(target, { type: "key", key })),

      oauth: Effect.fn("Integration.connection.oauth")(function* ({ methodID, inputs, ...target }) {
        const { integrationID, label } = target
        const method = get().get(integrationID)?.implementations.get(methodID)
        if (method === undefined) {
          return yield* Effect.die(new Error(`OAuth method not found: ${integrationID}/${methodID}`))
        }
        return yield* attempts.begin({
          methodID,
          authorize: method.authorize(inputs),
          store: (value) => connect({ integrationID, label: label ?? method.label?.(value) }, value)
        })
      }),

      active: Effect.fn("Integration.connection.active")(function* (id) {
        const connections = (yield* find(id))?.connections ?? []
        // Some providers also have variables for a region or an account.
        const isKey = (connection: Connection) => connection.type === "credential" || isSensitiveName(connection.name)
        return connections.find(isKey) ?? connections[0]
      }),

      resolve: Effect.fn("Integration.connection.resolve")(function* (connection) {
        if (connection.type === "env") {
          const key = process.env[connection.name]
          return key ? { type: "key", key } : undefined
        }
        return yield* currentToken<CredentialValue | undefined, RenewalFailed, never>(
          connection.id,
          look(connection.id)
        ).pipe(Effect.catchTag("FlockError", Effect.die))
      }),

      rename: Effect.fn("Integration.connection.rename")((id, label) => change(id, credentials.update(id, { label }))),
      remove: Effect.fn("Integration.connection.remove")((id) => change(id, credentials.remove(id)))
    },

    attempt: {
      status: Effect.fn("Integration.attempt.status")(attempts.status),
      complete: Effect.fn("Integration.attempt.complete")(({ attemptID, code }) => attempts.complete(attemptID, code)),
      cancel: Effect.fn("Integration.attempt.cancel")(attempts.cancel)
    }
  })
}
