// Stores the user's credentials for model providers, in a file that only the user can read.

import { join } from "node:path"
import { Context, Effect, Layer, Record, Schema } from "effect"
import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { AuthInfo } from "#common/records/auth.ts"
import { Event } from "#common/records/event.ts"
import { ConfigJsonError } from "#server/config/error.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class AuthError extends Schema.TaggedError<AuthError>()("AuthError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export class Auth extends Context.Service<
  Auth,
  {
    readonly all: () => Effect.Effect<Readonly<Record<string, AuthInfo>>>
    readonly get: (key: string) => Effect.Effect<AuthInfo | undefined>
    /** Fails if the file is invalid JSON: overwriting it would lose the other keys. */
    readonly set: (key: string, entry: AuthInfo) => Effect.Effect<void, AuthError | ConfigJsonError>
    readonly remove: (key: string) => Effect.Effect<void, AuthError | ConfigJsonError>
    /** Increases when a credential is added, changed or removed, but not when a sign-in renews its tokens. */
    readonly revision: () => number
  }
>()("@kestrune/Auth") {
  static readonly layer = Layer.effect(Auth, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Auth,
    layer: Auth.layer,
    dependencies: [EventV2Bridge.node, FSUtil.node]
  })
}

function* make() {
  const fs = yield* FSUtil
  const events = yield* EventV2Bridge
  const file = join(Path.data, "auth.json")
  let revision = 0

  const read = Effect.gen(function* () {
    const content = yield* fs.readFileStringSafe(file)
    const entries = parse(content?.trim() || "{}")
    return entries ?? (yield* Effect.fail(new ConfigJsonError({ path: file, message: "It holds no JSON object." })))
  })

  /** Changes the given entries and keeps all others, also those of unknown types. */
  const changeEntries = (entries: JsonRecord, removed: readonly string[]) =>
    Effect.gen(function* () {
      const known = Object.entries(yield* read).filter(([key]) => Object.hasOwn(entries, key) || !removed.includes(key))
      const text = JSON.stringify({ ...Object.fromEntries(known), ...entries }, null, 2)
      yield* fs.writeWithDirs(file, text, { mode: 0o600 })
    }).pipe(
      (work) => Flock.withLock(file, work),
      Effect.catchTags({
        PlatformError: (cause) => new AuthError({ message: "Failed to write auth data", cause }),
        FlockError: (cause) => new AuthError({ message: "Failed to write auth data", cause })
      })
    )

  const all = Effect.fn("Auth.all")(function* () {
    const credentials = parse(process.env["KESTRUNE_AUTH_CONTENT"] ?? "")
    // Another server has passed these to this one, after validating them.
    if (credentials !== undefined) return credentials as Readonly<Record<string, AuthInfo>>
    const entries: JsonRecord = yield* Effect.catch(read, (error) =>
      Effect.as(Effect.logWarning("the credentials cannot be read", { error }), {})
    )
    return Record.filterMap(entries, (entry) => decodeEntry(entry))
  })

  /** Notifies all windows, also those that show other folders. */
  const announce = Effect.fnUntraced(function* (integrationID: string) {
    revision++
    // The change is already stored, so an error in a listener must not fail it.
    yield* Effect.ignoreCause(events.publish(Event.ConnectionUpdated, { integrationID }), { log: "Warn" })
  })

  return Auth.of({
    all,
    get: (key) => Effect.map(all(), (entries) => entries[key]),
    set: Effect.fn("Auth.set")(function* (key, entry) {
      const name = withoutSlashes(key)
      const known = (yield* all())[name]
      yield* changeEntries({ [name]: entry }, [key, `${name}/`])
      if (known === undefined || !isRenewal(known, entry)) yield* announce(name)
    }),
    remove: Effect.fn("Auth.remove")(function* (key) {
      const name = withoutSlashes(key)
      yield* changeEntries({}, [key, name])
      yield* announce(name)
    }),
    revision: () => revision
  })
}

/** Whether the entry is a new token of the same account. */
const isRenewal = (known: AuthInfo, entry: AuthInfo) =>
  known.type === "oauth" &&
  entry.type === "oauth" &&
  known.accountId === entry.accountId &&
  known.enterpriseUrl === entry.enterpriseUrl

const decodeEntry = Schema.decodeUnknownResult(AuthInfo)
const withoutSlashes = (key: string) => key.replace(/\/+$/, "")

/**
 * Returns undefined if the text is no JSON object. The parser's error message isn't used, since it could quote a key.
 */
function parse(text: string): JsonRecord | undefined {
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}
