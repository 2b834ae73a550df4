// The credentials that the user gave for model providers, in a file that only she can read.

import { join } from "node:path"
import { Context, Effect, Layer, Record, Schema } from "effect"
import { AuthInfo } from "#common/auth.ts"
import { Event } from "#common/event.ts"
import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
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
    /** Writes nothing over a file that is no JSON: that would lose the user's other keys. */
    readonly set: (key: string, entry: AuthInfo) => Effect.Effect<void, AuthError | ConfigJsonError>
    readonly remove: (key: string) => Effect.Effect<void, AuthError | ConfigJsonError>
    /** Grows when a credential comes, changes or goes, but not when a sign-in renews its own tokens. */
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
  const [fs, events] = [yield* FSUtil, yield* EventV2Bridge]
  const file = join(Path.data, "auth.json")
  let revision = 0

  const read = Effect.gen(function* () {
    const content = yield* fs.readFileStringSafe(file)
    const entries = parse(content?.trim() || "{}")
    return entries ?? (yield* Effect.fail(new ConfigJsonError({ path: file, message: "It holds no JSON object." })))
  })

  /** Changes some entries and leaves all others as they stand, also those of a kind that this server doesn't know. */
  const change = (entries: JsonRecord, removed: readonly string[]) =>
    Effect.gen(function* () {
      const known = Object.entries(yield* read).filter(([key]) => Object.hasOwn(entries, key) || !removed.includes(key))
      const text = JSON.stringify({ ...Object.fromEntries(known), ...entries }, null, 2)
      yield* fs.writeWithDirs(file, text, { mode: 0o600 })
    }).pipe(
      (changing) => Flock.withLock(file, changing),
      Effect.catchTags({
        PlatformError: (cause) => new AuthError({ message: "Failed to write auth data", cause }),
        FlockError: (cause) => new AuthError({ message: "Failed to write auth data", cause })
      })
    )

  const all = Effect.fn("Auth.all")(function* () {
    const given = parse(process.env["KESTRUNE_AUTH_CONTENT"] ?? "")
    // Another server has handed these over, and has judged them.
    if (given !== undefined) return given as Readonly<Record<string, AuthInfo>>
    const entries: JsonRecord = yield* Effect.catch(read, (error) =>
      Effect.as(Effect.logWarning("the credentials cannot be read", { error }), {})
    )
    return Record.filterMap(entries, (entry) => decodeEntry(entry))
  })

  /** Windows that show other folders have no other way to learn of it. */
  const announce = Effect.fnUntraced(function* (integrationID: string) {
    revision++
    // What is stored has happened, whatever a listener makes of it.
    yield* Effect.ignoreCause(events.publish(Event.ConnectionUpdated, { integrationID }), { log: "Warn" })
  })

  return Auth.of({
    all,
    get: (key) => Effect.map(all(), (entries) => entries[key]),
    set: Effect.fn("Auth.set")(function* (key, entry) {
      const name = withoutSlashes(key)
      const known = (yield* all())[name]
      yield* change({ [name]: entry }, [key, `${name}/`])
      if (known === undefined || !isRenewal(known, entry)) yield* announce(name)
    }),
    remove: Effect.fn("Auth.remove")(function* (key) {
      const name = withoutSlashes(key)
      yield* change({}, [key, name])
      yield* announce(name)
    }),
    revision: () => revision
  })
}

/** Whether the account is still the same. */
const isRenewal = (known: AuthInfo, entry: AuthInfo) =>
  known.type === "oauth" &&
  entry.type === "oauth" &&
  known.accountId === entry.accountId &&
  known.enterpriseUrl === entry.enterpriseUrl

const decodeEntry = Schema.decodeUnknownResult(AuthInfo)
const withoutSlashes = (key: string) => key.replace(/\/+$/, "")

/** Nothing when the text is no JSON object. The parser's own complaint would quote a key. */
function parse(text: string): JsonRecord | undefined {
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}
