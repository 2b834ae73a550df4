// Signs in to the remote servers of one open folder.

import { Deferred, Effect } from "effect"
import { Event } from "#common/records/event.ts"
import type { McpAuthStart } from "#common/records/mcp.ts"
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

/** Completes when the user has signed in, through whichever of the pending sign-ins. */
type SignedIn = Deferred.Deferred<void>
/** Keys are the server's name and URL. All open folders share these, because they share the credentials. */
export type AwaitedSignIns = Map<string, SignedIn>

export const makeSignIn = Effect.fnUntraced(function* (servers: Servers, awaited: AwaitedSignIns) {
  const auth = yield* McpAuth
  const browser = yield* McpBrowser
  const callback = yield* McpOAuthCallback
  const events = yield* EventV2Bridge
  /** The latest sign-in of each server. Background connections never change these. */
  const flows = new Map<string, Flow>()

  /**
   * Keeps the callback server running until the scope closes. `flow` is undefined if the server requires no sign-in.
   */
  const beginSignIn = Effect.fnUntraced(function* (name: string) {
    const { config, status, connection } = yield* servers.find(name)
    if (config.type !== "remote") return yield* new McpError({ message: `MCP server ${name} is not a remote server` })
    if (config.oauth === false) {
      return yield* new McpError({ message: `MCP server ${name} has OAuth explicitly disabled` })
    }
    const { beginAuthorization, remoteUrl } = yield* loadConnection
    const url = yield* remoteUrl(name, config)
    const provider = new McpOAuthPendingProvider(name, config.url, config.oauth ?? {}, auth)
    yield* callback.ensureRunning(provider.redirectUrl)
    const isForCalls = connection !== undefined && status.status === "needs_auth"
    const exchange = yield* beginAuthorization(url, config, provider, isForCalls)
    const oauthState = provider.state()
    if (exchange === undefined) return { oauthState, authorizationUrl: "", flow: undefined }
    if (provider.authorizationUrl === undefined) return yield* new McpError({ message: "Unauthorized" })

    const server = JSON.stringify([name, config.url])
    const earlier = awaited.get(server)
    const signedIn = earlier === undefined || Deferred.isDoneUnsafe(earlier) ? Deferred.makeUnsafe<void>() : earlier
    awaited.set(server, signedIn)
    const flow: Flow = { provider, exchange, signedIn }
    flows.set(name, flow)
    return { oauthState, authorizationUrl: provider.authorizationUrl.href, flow }
  })

  /** If the server rejects the code, the sign-in stays open, because the user may have mistyped it. */
  const completeSignIn = Effect.fnUntraced(function* (name: string, flow: Flow, code: string) {
    yield* flow.exchange(code)
    yield* flow.provider.commit()
    if (flows.get(name) === flow) flows.delete(name)
    yield* Deferred.succeed(flow.signedIn, undefined)
    return yield* servers.connect(name)
  })

  const start = Effect.fn("MCP.startAuth")(function* (name: string) {
    const started = yield* Deferred.make<McpAuthStart, McpError | McpNotFoundError>()
    // Continues after the response, to keep the callback server running while the user signs in.
    servers.fork(
      Effect.gen(function* () {
        const { flow, ...answer } = yield* beginSignIn(name)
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
    return yield* completeSignIn(name, flow, code)
  }, servers.runDetached)

  const authenticate = Effect.fn("MCP.authenticate")(
    function* (name: string) {
      const { flow, oauthState, authorizationUrl: url } = yield* beginSignIn(name)
      if (flow === undefined) return yield* servers.connect(name)

      const waitForCode = yield* callback.waitForCallback(oauthState, name)
      yield* Effect.catch(browser.open(url), ({ message }) =>
        Effect.andThen(
          Effect.logWarning("failed to open the browser", { server: name, error: message }),
          events.publish(Event.McpBrowserOpenFailed, { mcpName: name, url })
        )
      )
      // If the redirect can't reach us, the user enters the code, and it arrives through `finishAuth`.
      const code = yield* Effect.raceFirst(waitForCode, Deferred.await(flow.signedIn))
      if (code === undefined) return yield* servers.connect(name)
      // A newer sign-in has replaced this one.
      if (flows.get(name) !== flow) {
        return yield* new McpError({ message: "OAuth state mismatch - potential CSRF attack" })
      }
      return yield* completeSignIn(name, flow, code)
    },
    Effect.scoped,
    servers.runDetached
  )

  const isSupported = (name: string) =>
    Effect.map(servers.find(name), ({ config }) => config.type === "remote" && config.oauth !== false)

  const remove = Effect.fn("MCP.removeAuth")(function* (name: string) {
    const server = yield* servers.find(name)
    flows.delete(name)
    yield* callback.cancelPending(name)
    yield* auth.remove(name)
    // The server would otherwise stay "connected" while every call fails.
    if (server.connection !== undefined && (yield* isSupported(name))) yield* servers.connect(name)
  })

  return { isSupported, start, finish, authenticate, remove }
})
