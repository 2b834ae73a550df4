// Stores the tokens and client registrations of remote servers, in a file that only the user can read.

import { join } from "node:path"
import { Context, Effect, Layer, Option, Schema } from "effect"
import { isRecord, parseJson } from "#common/json.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const text = Schema.optional(Schema.String)
/** Unix time. */
const seconds = Schema.optional(Schema.Finite)

// `issuer` is the authorization server that issued the credentials. The client library sends them to no other.
const Tokens = Schema.Struct({
  accessToken: Schema.String,
  refreshToken: text,
  expiresAt: seconds,
  scope: text,
  issuer: text
})
const ClientInfo = Schema.Struct({
  clientId: Schema.String,
  clientSecret: text,
  clientIdIssuedAt: seconds,
  clientSecretExpiresAt: seconds,
  issuer: text
})
const Entry = Schema.Struct({
  tokens: Schema.optional(Tokens),
  clientInfo: Schema.optional(ClientInfo),
  serverUrl: text
})

export type Tokens = typeof Tokens.Type
export type Credentials = Omit<typeof Entry.Type, "serverUrl">

/**
 * Credentials are stored for a name together with a URL, because a project can configure any URL under a known name.
 */
export class McpAuth extends Context.Service<
  McpAuth,
  {
    readonly getForUrl: (name: string, url: string) => Effect.Effect<Credentials | undefined>
    /**
     * `change` receives the stored credentials, or undefined if they are for another URL. Returning undefined keeps the
     * file unchanged.
     */
    readonly update: (
      name: string,
      url: string,
      change: (known: Credentials | undefined) => Credentials | undefined
    ) => Effect.Effect<void>
    readonly remove: (name: string) => Effect.Effect<void>
  }
>()("@kestrune/McpAuth") {
  static readonly layer = Layer.effect(McpAuth, Effect.gen(make))
  static readonly node = LayerNode.make({ service: McpAuth, layer: McpAuth.layer, dependencies: [FSUtil.node] })
}

function* make() {
  const fs = yield* FSUtil
  // The client library calls these methods outside of any fiber, where the logger would be missing.
  const withLog = Effect.provideContext(yield* Effect.context<never>())
  const file = join(Path.data, "mcp-auth.json")

  /** Entries are decoded one by one when needed. Those of other servers are written back unchanged. */
  const read = Effect.map(fs.readFileStringSafe(file), (content = "{}") => {
    const json = parseJson(content)
    return { content, isDamaged: !isRecord(json), entries: new Map(isRecord(json) ? Object.entries(json) : []) }
  })

  const changeEntries = (name: string, apply: (entries: Map<string, unknown>) => boolean) =>
    Effect.gen(function* () {
      const { content, isDamaged, entries } = yield* read
      const losesSomething = isDamaged || (entries.has(name) && Option.isNone(decodeEntry(entries.get(name))))
      if (!apply(entries)) return
      if (losesSomething) {
        const copy = `${file}.damaged-${Date.now()}`
        yield* fs.writeWithDirs(copy, content, { mode: 0o600 })
        yield* Effect.logWarning("MCP credentials could not be read, and were copied aside", { copy })
      }
      yield* fs.writeWithDirs(file, JSON.stringify(Object.fromEntries(entries), null, 2), { mode: 0o600 })
    }).pipe((changing) => Flock.withLock(`mcp-auth:${file}`, changing), Effect.orDie, withLog)

  return McpAuth.of({
    // Needs no lock, because the file is replaced atomically. This is called for every request to a remote server.
    getForUrl: (name, url) =>
      read.pipe(
        Effect.map(({ entries }) => credentialsFor(entries.get(name), url)),
        Effect.catch((error) => Effect.as(Effect.logWarning("MCP credentials can't be read", error), undefined)),
        withLog
      ),
    update: Effect.fn("McpAuth.update")((name, url, next) =>
      changeEntries(name, (entries) => {
        const credentials = next(credentialsFor(entries.get(name), url))
        if (credentials !== undefined) entries.set(name, { ...credentials, serverUrl: url })
        return credentials !== undefined
      })
    ),
    remove: Effect.fn("McpAuth.remove")((name) => changeEntries(name, (entries) => entries.delete(name)))
  })
}

const decodeEntry = Schema.decodeUnknownOption(Entry)

function credentialsFor(stored: unknown, url: string) {
  const entry = Option.getOrUndefined(decodeEntry(stored))
  return entry?.serverUrl === url ? entry : undefined
}
