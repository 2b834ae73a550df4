// The services that a user can sign in to, mostly model providers, and their connections. Plugins declare the methods.

import { Clock, Context, Effect, Layer, Schema } from "effect"
import { Event } from "#common/records/event.ts"
import {
  type Connection,
  type CredentialValue,
  type IntegrationAttempt,
  type IntegrationAttemptStatus,
  type IntegrationInfo,
  type IntegrationInputs,
  IntegrationMethod,
  IntegrationRef,
  type OAuthCredential
} from "#common/records/v2/provider.ts"
import type { IntegrationDraft, IntegrationEntry, OAuthImplementation } from "#server/config/v2/plugin/provider-host.ts"
import { isSensitiveName } from "#server/llm/secrets.ts"
import { Credential, type CredentialInfo, decodeOAuth } from "#server/provider/v2/credential.ts"
import { type AttemptFailed, type CodeRequired, makeAttempts } from "#server/provider/v2/sign-in-attempts.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { assertValid, type Editable } from "#server/runtime/registry/records.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"
import { currentToken } from "#server/runtime/rotating-token.ts"

/** The user's token has expired, and the provider has refused to refresh it. */
export class RenewalFailed extends Schema.TaggedError<RenewalFailed>()("Integration.RenewalFailed", {
  integrationID: Schema.String,
  message: Schema.String
}) {}

/**
 * Shared by both ways to connect. A key connection adds the key itself, an OAuth sign-in adds the
 * method and its inputs.
 */
interface Target {
  readonly integrationID: string
  /** The name that the user sees for the credential. */
  readonly label?: string | undefined
}

/**
 * Joins two sources: the registry of declared integrations, which plugins change through
 * transform, and the stored credentials. An integration can be in either one alone, so the reading
 * methods consult both.
 */
export class Integration extends Context.Service<
  Integration,
  Registry<IntegrationDraft> & {
    /** Includes integrations that no plugin declares if there is a credential for them. */
    readonly list: () => Effect.Effect<readonly IntegrationInfo[]>
    /**
     * Returns undefined only if the integration is neither declared nor has a stored credential.
     */
    readonly get: (integrationID: string) => Effect.Effect<IntegrationInfo | undefined>
    readonly connection: {
      /**
       * Stores the key at once, without a sign-in attempt. The integration needn't be declared,
       * and list shows it afterwards because of the credential.
       */
      readonly key: (input: Target & { readonly key: string }) => Effect.Effect<void>
      /** Starts a sign-in. Fails with the error of the method. */
      readonly oauth: (
        input: Target & { readonly methodID: string; readonly inputs: IntegrationInputs }
      ) => Effect.Effect<IntegrationAttempt, unknown>
      /** The connection to use: the newest credential, otherwise an environment variable. */
      readonly active: (integrationID: string) => Effect.Effect<Connection | undefined>
      /** Refreshes a token that is about to expire. Returns undefined if the connection no longer exists. */
      readonly resolve: (connection: Connection) => Effect.Effect<CredentialValue | undefined, RenewalFailed>
      /**
       * Fails before changing anything if the credential doesn't exist. The same holds for remove.
       */
      readonly rename: (credentialID: string, label: string) => Effect.Effect<void, NotFoundError>
      readonly remove: (credentialID: string) => Effect.Effect<void, NotFoundError>
    }
    /**
     * Follows a sign-in that connection.oauth has started. The credential reaches the store
     * through the callback given there, not through these methods.
     */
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
  /**
   * The generator function is hoisted, but its body runs only when the layer is built. By then the
   * constants further down the module, such as decodeMethod, have been initialized.
   */
  static readonly layer = Layer.effect(Integration, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: Integration,
    layer: Integration.layer,
    dependencies: [Credential.node, EventV2.node, Location.node]
  })
}

/** Tokens are refreshed this early, so that none expires during a request. */
const renewalMarginMs = 60_000

/**
 * Builds the service around one registry state and one set of sign-in attempts, which all the
 * methods share. The methods call get() each time they need the registry and keep no earlier
 * value, so they see what later transforms and reloads have changed.
 */
function* make() {
  const credentials = yield* Credential
  const events = yield* EventV2
  const location = yield* Location
  const attempts = yield* makeAttempts
  const { get, transform, reload } = State.create<IntegrationValue, IntegrationDraft>({
    initial: () => new Map(),
    draft: integrationDraft
  })

  // Combines a declaration with the given credentials. An undeclared integration gets its id as
  // its name and no methods, so a credential survives in the list when its plugin is gone.
  // Reversing the stored credentials puts the newest first, provided that they arrive oldest
  // first: a, b and a set variable V give b, a, V. The method active relies on this order.
  const infoOf = (id: string, stored: readonly CredentialInfo[]): IntegrationInfo => {
    const { ref = { id, name: id }, methods = [] } = get().get(id) ?? {}
    const variables = methods.flatMap((method) => (method.type === "env" ? method.names : []))
    // A variable counts as a connection only if it is set and not empty. Only its name is exposed,
    // not its value.
    const connections: readonly Connection[] = [
      ...stored.toReversed().map(({ id, label }) => ({ type: "credential" as const, id, label })),
      ...variables.filter((name) => process.env[name]).map((name) => ({ type: "env" as const, name }))
    ]
    return { ...ref, methods, connections }
  }

  // The credentials are read first, because a stored one is enough for a result even if the
  // registry has no entry.
  const find = (id: string) =>
    Effect.map(credentials.list(id), (stored) => (stored.length > 0 || get().has(id) ? infoOf(id, stored) : undefined))

  // This is a description of the publication, not a publication. The event is sent each time that
  // the effect is run.
  const announce = events.publish(Event.IntegrationUpdated, {}, { location })
  // Both key and OAuth connections end here. The credential is stored before the events go out, so
  // a listener that reads the connections finds it. ConnectionUpdated comes first, and
  // IntegrationUpdated is skipped if that publication fails.
  const connect = Effect.fnUntraced(function* ({ integrationID, label }: Target, value: CredentialValue) {
    yield* credentials.create({ integrationID, label, value })
    // The credential is already stored, so a failing listener must not fail the sign-in.
    yield* events
      .publish(Event.ConnectionUpdated, { integrationID }, { location })
      .pipe(Effect.andThen(announce), Effect.ignoreCause({ log: "Warn" }))
  })

  // The caller passes the change as an effect that hasn't run yet, so nothing is touched when the
  // lookup finds no credential. The announcement follows only if the change succeeds.
  const changeCredential = Effect.fnUntraced(function* (credentialID: string, work: Effect.Effect<void>) {
    const known = yield* credentials.get(credentialID)
    if (known === undefined) return yield* new NotFoundError({ message: `Credential not found: ${credentialID}` })
    yield* work
    yield* announce
  })

  // Exchanges the old token, stores the result and returns it. The second function receives the
  // whole effect along with the original arguments, so a failure of the refresh, the decoding or
  // the update becomes RenewalFailed.
  const renew = Effect.fnUntraced(
    function* ({ id, value }: CredentialInfo, refresh: NonNullable<OAuthImplementation["refresh"]>) {
      // The cast holds because readToken, the only caller, has already checked the type. In the
      // merge below, fields from the refresh replace the old ones, but methodID is set last:
      // readToken needs it to find the refresh function next time.
      const old = value as OAuthCredential
      // Some providers return no new refresh token, so the old one is kept.
      const renewed = yield* decodeOAuth({ ...old, ...(yield* refresh(old)), methodID: old.methodID })
      // Stored before it is returned, so that the next readToken sees the new expiry and doesn't
      // repeat the exchange.
      yield* credentials.update(id, { value: renewed })
      return renewed
    },
    (renewing, { integrationID }) =>
      Effect.mapError(renewing, (error) => {
        // Only the name is needed here, so no credentials are passed. For an undeclared
        // integration the message shows its id.
        const message = `The sign-in to ${infoOf(integrationID, []).name} could not be renewed: ${errorMessage(error)}`
        return new RenewalFailed({ integrationID, message })
      })
  )

  // Returns the stored value and, if it is due, the effect that would renew it. Nothing is renewed
  // here; currentToken receives both.
  const readToken = Effect.fnUntraced(function* (credentialID: string) {
    const stored = yield* credentials.get(credentialID)
    // Also covers a missing credential, for which the token is undefined. Keys have no expiry and
    // are returned without an exchange.
    if (stored?.value.type !== "oauth") return { token: stored?.value }
    const { integrationID, value } = stored
    // With an expiry of 100,000, a clock at 45,000 leaves 55,000 ms and the token is due; at
    // 40,000 exactly 60,000 ms remain and it isn't. A token without an expiry is never due, and
    // one that has already expired always is.
    const expiresSoon = (value.expires ?? Infinity) - (yield* Clock.currentTimeMillis) < renewalMarginMs
    // Undefined if the token is still fresh, if no plugin declares the method now, or if the
    // method can't refresh. The stored token is then returned without an exchange.
    const refresh = expiresSoon ? get().get(integrationID)?.implementations.get(value.methodID)?.refresh : undefined
    return { token: value, exchange: refresh && renew(stored, refresh) }
  })

  return Integration.of({
    transform,
    reload,
    list: Effect.fn("Integration.list")(function* () {
      const stored = Map.groupBy(yield* credentials.all(), ({ integrationID }) => integrationID)
      // Declared integrations come first, in the order of the registry, then those known only from
      // credentials. The set removes duplicates: lab and mine declared, lab and old stored, give
      // lab, mine, old.
      return [...new Set([...get().keys(), ...stored.keys()])].map((id) => infoOf(id, stored.get(id) ?? []))
    }),
    get: Effect.fn("Integration.get")(find),

    connection: {
      key: Effect.fn("Integration.connection.key")(({ key, ...target }) => connect(target, { type: "key", key })),

      oauth: Effect.fn("Integration.connection.oauth")(function* ({ methodID, inputs, ...target }) {
        const { integrationID, label } = target
        const method = get().get(integrationID)?.implementations.get(methodID)
        // An unknown method is a defect rather than a failure, so handlers of ordinary sign-in
        // errors don't see it.
        if (method === undefined) {
          return yield* Effect.die(new Error(`OAuth method not found: ${integrationID}/${methodID}`))
        }
        // The store callback gets the credential once there is one. The user's label wins, then
        // the one that the method derives from the credential; if there is neither, the label
        // stays undefined.
        return yield* attempts.begin({
          methodID,
          authorize: method.authorize(inputs),
          store: (value) => connect({ integrationID, label: label ?? method.label?.(value) }, value)
        })
      }),

      active: Effect.fn("Integration.connection.active")(function* (id) {
        const connections = (yield* find(id))?.connections ?? []
        // Some providers also have environment variables for a region or an account.
        const isKey = (connection: Connection) => connection.type === "credential" || isSensitiveName(connection.name)
        // Credentials precede variables in the list, so the newest credential wins. With only
        // variables, the first with a sensitive name is taken even if a region variable comes
        // before it. If no name is sensitive, the first connection is used, or undefined if there
        // are none.
        return connections.find(isKey) ?? connections[0]
      }),

      resolve: Effect.fn("Integration.connection.resolve")(function* (connection) {
        // The variable is read again now, so one that has since been unset or emptied gives
        // undefined.
        if (connection.type === "env") {
          const key = process.env[connection.name]
          return key ? { type: "key", key } : undefined
        }
        // Passes the credential's id along with the effect that reads it. A FlockError becomes a
        // defect, because callers are promised no failure but RenewalFailed.
        return yield* currentToken<CredentialValue | undefined, RenewalFailed, never>(
          connection.id,
          readToken(connection.id)
        ).pipe(Effect.catchTag("FlockError", Effect.die))
      }),

      rename: Effect.fn("Integration.connection.rename")((id, label) =>
        changeCredential(id, credentials.update(id, { label }))
      ),
      remove: Effect.fn("Integration.connection.remove")((id) => changeCredential(id, credentials.remove(id)))
    },

    attempt: {
      status: Effect.fn("Integration.attempt.status")(attempts.status),
      complete: Effect.fn("Integration.attempt.complete")(({ attemptID, code }) => attempts.complete(attemptID, code)),
      cancel: Effect.fn("Integration.attempt.cancel")(attempts.cancel)
    }
  })
}

interface Entry extends IntegrationEntry {
  /**
   * The draft edits this array in place. It holds at most one method of each kind, as isSameKind
   * defines it.
   */
  readonly methods: IntegrationMethod[]
  /** Keys are the ids of the OAuth methods. */
  readonly implementations: Map<string, OAuthImplementation>
}

/**
 * Keys equal the id in each entry's ref. The order of insertion is the order in which the
 * integrations are listed.
 */
type IntegrationValue = Map<string, Entry>

/** The changes that plugins can make to the integrations. */
function integrationDraft(integrations: IntegrationValue): IntegrationDraft {
  // Gets or creates the entry, so any update declares the integration, at first with its id as its
  // name. Setting an existing key again doesn't move it in the map.
  const entryOf = (id: string) => {
    const entry = integrations.get(id) ?? { ref: { id, name: id }, methods: [], implementations: new Map() }
    integrations.set(id, entry)
    return entry
  }

  return {
    list: () => [...integrations.values()],
    get: (id) => integrations.get(id),
    update(id, change) {
      // The callback edits the ref in place. Its id is restored afterwards, since it must match
      // the map key, and the check comes last so that it sees the final state.
      const ref = entryOf(id).ref as Editable<IntegrationRef>
      change(ref)
      ref.id = id
      assertValid(IntegrationRef, ref)
    },
    // Removes only the declaration. Stored credentials remain, and keep the integration in the
    // service's list.
    remove: (id) => void integrations.delete(id),
    method: {
      list: (id) => integrations.get(id)?.methods ?? [],
      update({ integrationID, ...declaration }) {
        // Decoded before the entry is looked up, so an invalid method throws without leaving a
        // new, empty integration behind.
        const method = decodeMethod(declaration.method)
        const { methods, implementations } = entryOf(integrationID)
        const index = methods.findIndex((other) => isSameKind(other, method))
        // Replaces a method of the same kind in its place: for key and env, a new env goes to
        // index 1. If there is none, the index is the length, where nothing can be deleted, so the
        // method is appended.
        methods.splice(index < 0 ? methods.length : index, 1, method)
        // Only OAuth declarations bring functions. They are kept apart from methods, which are
        // returned to clients of the service as plain data.
        if ("authorize" in declaration) implementations.set(declaration.method.id, declaration)
      },
      remove(id, method) {
        // For an unknown integration the defaults make the removal do nothing, and no entry is
        // created.
        const { methods = [], implementations } = integrations.get(id) ?? {}
        const index = methods.findIndex((other) => isSameKind(other, decodeMethod(method)))
        if (index >= 0) methods.splice(index, 1)
        if (method.type === "oauth") implementations?.delete(method.id)
      }
    }
  }
}

const decodeMethod = Schema.decodeUnknownSync(IntegrationMethod)

/**
 * OAuth methods are told apart by id, so an integration can have several. A key or env method is
 * the only one of its type, so a second list of variables replaces the first.
 */
const isSameKind = (one: IntegrationMethod, other: IntegrationMethod) =>
  one.type === "oauth" ? other.type === "oauth" && one.id === other.id : one.type === other.type
