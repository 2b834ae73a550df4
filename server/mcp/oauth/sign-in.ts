// The sign-ins of one directory instance with its remote servers.

import { Deferred, Effect } from "effect"
import { Event } from "#common/event.ts"
import type { McpAuthStart } from "#common/mcp.ts"
import { McpError, type McpNotFoundError } from "#server/mcp/error.ts"
import { McpAuth } from "#server/mcp/oauth/auth.ts"
import { McpBrowser } from "#server/mcp/oauth/browser.ts"
import { CALLBACK_TIMEOUT_MS, McpOAuthCallback } from "#server/mcp/oauth/callback.ts"
import { McpOAuthPendingProvider } from "#server/mcp/oauth/provider.ts"
import { loadConnection, type Servers } from "#server/mcp/servers.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"

/** A sign-in that waits for its code. */
interface Flow {
  readonly provider: McpOAuthPendingProvider
  readonly exchange: (code: string) => Effect.Effect<void, McpError>
  readonly signedIn: SignedIn
}

/** Done when the user has signed in, whichever of the open sign-ins she has gone through with. */
type SignedIn = Deferred.Deferred<void>
/** By server. All folders share the credentials, and so they share these. */
export type AwaitedSignIns = Map<string, SignedIn>

export const makeSignIn = Effect.fnUntraced(function* (servers: Servers, awaited: AwaitedSignIns) {
  const auth = yield* McpAuth
  const browser = yield* McpBrowser
  const callback = yield* McpOAuthCallback
  const events = yield* EventV2Bridge
  /** The latest of each server. Connecting in the background never touches these. */
  const flows = new Map<string, Flow>()

  /** Holds the listener while the scope is open. There is no flow when the server asks for no sign-in. */
  const begin = Effect.fnUntraced(function* (name: string) {
    const { config } = yield* servers.find(name)
    if (config.type !== "remote") return yield* new McpError({ message: `MCP server ${name} is not a remote server` })
    if (config.oauth === false) {
      return yield* new McpError({ message: `MCP server ${name} has OAuth explicitly disabled` })
    }
    const { beginAuthorization, remoteUrl } = yield* loadConnection
    const url = yield* remoteUrl(name, config)
    const provider = new McpOAuthPendingProvider(name, config.url, config.oauth ?? {}, auth)
    yield* callback.ensureRunning(provider.redirectUrl)
    const exchange = yield* beginAuthorization(url, config, provider)
    const oauthState = provider.state()
    if (exchange === undefined) return { oauthState, authorizationUrl: "", flow: undefined }
    if (provider.authorizationUrl === undefined) return yield* new McpError({ message: "Unauthorized" })

    const server = JSON.stringify([name, config.url])
    const open = awaited.get(server)
    const signedIn = open === undefined || Deferred.isDoneUnsafe(open) ? Deferred.makeUnsafe<void>() : open
    awaited.set(server, signedIn)
    const flow: Flow = { provider, exchange, signedIn }
    flows.set(name, flow)
    return { oauthState, authorizationUrl: provider.authorizationUrl.href, flow }
  })

  /** A code that is refused leaves the flow open: it may only have been pasted wrong. */
  const complete = Effect.fnUntraced(function* (name: string, flow: Flow, code: string) {
    yield* flow.exchange(code)
    yield* flow.provider.commit()
    if (flows.get(name) === flow) flows.delete(name)
    yield* Deferred.succeed(flow.signedIn, undefined)
    return yield* servers.connect(name)
  })

  const start = Effect.fn("MCP.startAuth")(function* (name: string) {
    const started = yield* Deferred.make<McpAuthStart, McpError | McpNotFoundError>()
    // Goes on after the answer, to hold the listener for as long as the user may take.
    servers.fork(
      Effect.gen(function* () {
        const { flow, ...answer } = yield* begin(name)
        yield* Deferred.succeed(started, answer)
        if (flow !== undefined) yield* Effect.timeoutOption(Deferred.await(flow.signedIn), CALLBACK_TIMEOUT_MS)
      }).pipe(
        Effect.scoped,
        Effect.onError((cause) => Deferred.failCause(started, cause))
      )
    )
    return yield* Deferred.await(started)
  })

  const finish = Effect.fn("MCP.finishAuth")(function* (name: string, code: string) {
    yield* servers.find(name)
    const flow = flows.get(name)
    if (flow === undefined) return yield* new McpError({ message: `No sign-in is under way for MCP server: ${name}` })
    return yield* complete(name, flow, code)
  }, servers.detached)

  const authenticate = Effect.fn("MCP.authenticate")(
    function* (name: string) {
      const { flow, oauthState, authorizationUrl: url } = yield* begin(name)
      if (flow === undefined) return yield* servers.connect(name)

      const redirected = yield* callback.waitForCallback(oauthState, name)
      yield* Effect.catch(browser.open(url), ({ message }) =>
        Effect.andThen(
          Effect.logWarning("failed to open the browser", { server: name, error: message }),
          events.publish(Event.McpBrowserOpenFailed, { mcpName: name, url })
        )
      )
      // Where the redirect can't reach us, the user brings the code to `finishAuth` herself.
      const code = yield* Effect.raceFirst(redirected, Deferred.await(flow.signedIn))
      if (code === undefined) return yield* servers.connect(name)
      // A newer sign-in has taken this one's place, and goes on.
      if (flows.get(name) !== flow) {
        return yield* new McpError({ message: "OAuth state mismatch - potential CSRF attack" })
      }
      return yield* complete(name, flow, code)
    },
    Effect.scoped,
    servers.detached
  )

  const isSupported = (name: string) =>
    Effect.map(servers.find(name), ({ config }) => config.type === "remote" && config.oauth !== false)

  const remove = Effect.fn("MCP.removeAuth")(function* (name: string) {
    const server = yield* servers.find(name)
    flows.delete(name)
    yield* callback.cancelPending(name)
    yield* auth.remove(name)
    // Else it would pass for connected, and refuse every call.
    if (server.connection !== undefined && (yield* isSupported(name))) yield* servers.connect(name)
  })

  return { isSupported, start, finish, authenticate, remove }
})
