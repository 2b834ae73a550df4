// Forwards requests for workspaces on other agent servers.

import { Context, Effect } from "effect"
import { HttpRouter, HttpServerRequest, HttpServerResponse } from "effect/http"
import type { Workspace } from "#common/records/workspace.ts"
import { WebSockets } from "#server/http/web-sockets.ts"
import type { RemoteTarget } from "#server/project/workspace/remote.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"

type Answer = HttpServerResponse.HttpServerResponse

/** The response of another server, or the folder in which this server handles the request. */
type ForwardResult = { readonly answer: Answer } | { readonly directory: string | undefined }

export const makeForward = Effect.gen(function* () {
  const workspaces = yield* WorkspaceService
  const services = Context.make(WebSockets, yield* WebSockets).pipe(Context.add(WorkspaceService, workspaces))
  const isConnected = ({ id }: Workspace) =>
    workspaces.status().some(({ workspaceID, status }) => workspaceID === id && status === "connected")

  /** Returns when the connection is lost. Dead connections are only noticed by polling. */
  const waitForDisconnect = Effect.fnUntraced(function* (workspace: Workspace) {
    for (let misses = 0; misses < 2; misses = isConnected(workspace) ? 0 : misses + 1) yield* Effect.sleep("5 seconds")
    return undefined
  })

  /** A response may take as long as a turn, so there is no timeout. */
  const proxyRequest = Effect.fnUntraced(function* (workspace: Workspace, target: RemoteTarget) {
    const { proxyRemote } = yield* Effect.promise(() => import("#server/http/workspace/proxy.ts"))
    return yield* Effect.raceFirst(
      Effect.provideContext(proxyRemote(workspace, target), services),
      waitForDisconnect(workspace)
    )
  })

  const proxyOrRefuse = Effect.fnUntraced(function* (workspace: Workspace, target: RemoteTarget) {
    const isBroken = Effect.map(workspaces.isSyncing(workspace), (isSyncing) => !isSyncing)
    const broken = HttpServerResponse.text(`broken sync connection for workspace: ${workspace.id}`, { status: 503 })
    if (yield* isBroken) return broken
    const response = yield* proxyRequest(workspace, target)
    if (response !== undefined) return response
    // The request may have been the first to notice a broken connection.
    return (yield* Effect.delay(isBroken, "100 millis")) ? broken : HttpServerResponse.empty({ status: 500 })
  })

  return Effect.fnUntraced(function* (
    workspace: Workspace,
    endpoint: { readonly path: string }
  ): Effect.fn.Return<ForwardResult, never, HttpRouter.RouteContext | HttpServerRequest.HttpServerRequest> {
    const { method } = yield* HttpServerRequest.HttpServerRequest
    const rule = workspaceRule(method, endpoint.path)
    if (rule === "local") return { directory: undefined }
    const target = yield* Effect.orDie(workspaces.target(workspace))
    if (target.type === "local") return { directory: target.directory }
    if (rule === "forward") {
      const response = yield* proxyOrRefuse(workspace, target)
      const isRemoval = method === "DELETE" && endpoint.path.endsWith("/session/:sessionID")
      if (response.status !== 404 || !isRemoval) return { answer: response }
      // The session was deleted there while the servers were disconnected.
      yield* workspaces.takeOwnership((yield* HttpRouter.params)["sessionID"]!)
      return { directory: undefined }
    }

    const response = isConnected(workspace) ? yield* proxyRequest(workspace, target) : undefined
    if (response !== undefined && response.status !== 404) return { answer: response }
    // Reconnects in the background, for the next request.
    yield* Effect.forkDetach(workspaces.isSyncing(workspace))
    return { directory: undefined }
  })
})

interface Rule {
  readonly method?: string
  /** The path in the route's declaration. */
  readonly path: string
  /** Excludes subpaths. */
  readonly exact?: boolean
  /** "copy" uses this server's copy if the other server can't be reached. */
  readonly action: "local" | "copy" | "forward"
}

/**
 * This server has a copy of every conversation and knows where each of them is, so it can handle some requests itself.
 * The first matching rule applies. Without one, the request is forwarded.
 */
const rules: readonly Rule[] = [
  { path: "/experimental/workspace", action: "local" },
  { path: "/sync", action: "local" },
  { method: "GET", path: "/session/status", action: "forward" },
  // These data are not part of the synchronized events.
  { method: "GET", path: "/session/:sessionID/todo", action: "forward" },
  { method: "GET", path: "/session/:sessionID/diff", action: "forward" },
  { method: "GET", path: "/session/:sessionID/set-back", action: "forward" },
  // Unfinished text only exists on the server that writes it.
  { method: "GET", path: "/session/:sessionID/message", action: "copy" },
  { method: "GET", path: "/api/session/:sessionID/message", action: "copy" },
  { method: "GET", path: "/session", action: "local" },
  { method: "GET", path: "/api/session/:sessionID", exact: true, action: "local" },
  { method: "GET", path: "/api/session", exact: true, action: "local" },
  { path: "/api/session/active", action: "local" }
]

function workspaceRule(method: string, path: string): Rule["action"] {
  const rule = rules.find(
    (rule) =>
      (rule.method === undefined || rule.method === method) &&
      (path === rule.path || (!rule.exact && path.startsWith(`${rule.path}/`)))
  )
  return rule?.action ?? "forward"
}
