// Answers requests about a workspace that lives on another agent server.

import { Context, Effect } from "effect"
import { HttpRouter, HttpServerRequest, HttpServerResponse } from "effect/http"
import type { Workspace } from "#common/workspace.ts"
import { WebSockets } from "#server/http/socket/tracker.ts"
import { workspaceRule } from "#server/http/workspace/rules.ts"
import type { RemoteTarget } from "#server/project/workspace/remote.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"

type Answer = HttpServerResponse.HttpServerResponse

/** What a request finds: another server's answer, or the folder in which this one works for the workspace. */
type Found = { readonly answer: Answer } | { readonly directory: string | undefined }

export const makeForward = Effect.gen(function* () {
  const workspaces = yield* WorkspaceService
  const services = Context.make(WebSockets, yield* WebSockets).pipe(Context.add(WorkspaceService, workspaces))
  const isConnected = ({ id }: Workspace) =>
    workspaces.status().some(({ workspaceID, status }) => workspaceID === id && status === "connected")

  /** Ends when the connection is lost for good. A line that has gone dead never says so by itself. */
  const loss = Effect.fnUntraced(function* (workspace: Workspace) {
    for (let misses = 0; misses < 2; misses = isConnected(workspace) ? 0 : misses + 1) yield* Effect.sleep("5 seconds")
    return undefined
  })

  /** An answer may take as long as a turn. */
  const ask = Effect.fnUntraced(function* (workspace: Workspace, target: RemoteTarget) {
    const { proxyRemote } = yield* Effect.promise(() => import("#server/http/workspace/proxy.ts"))
    return yield* Effect.raceFirst(Effect.provideContext(proxyRemote(workspace, target), services), loss(workspace))
  })

  const askOrRefuse = Effect.fnUntraced(function* (workspace: Workspace, target: RemoteTarget) {
    const isBroken = Effect.map(workspaces.isSyncing(workspace), (isSyncing) => !isSyncing)
    const broken = HttpServerResponse.text(`broken sync connection for workspace: ${workspace.id}`, { status: 503 })
    if (yield* isBroken) return broken
    const answer = yield* ask(workspace, target)
    if (answer !== undefined) return answer
    // The request may be the first to notice.
    return (yield* Effect.delay(isBroken, "100 millis")) ? broken : HttpServerResponse.empty({ status: 500 })
  })

  return Effect.fnUntraced(function* (
    workspace: Workspace,
    endpoint: { readonly path: string }
  ): Effect.fn.Return<Found, never, HttpRouter.RouteContext | HttpServerRequest.HttpServerRequest> {
    const { method } = yield* HttpServerRequest.HttpServerRequest
    const rule = workspaceRule(method, endpoint.path)
    if (rule === "local") return { directory: undefined }
    const target = yield* Effect.orDie(workspaces.target(workspace))
    if (target.type === "local") return { directory: target.directory }
    if (rule === "forward") {
      const answer = yield* askOrRefuse(workspace, target)
      const isRemoval = method === "DELETE" && endpoint.path.endsWith("/session/:sessionID")
      if (answer.status !== 404 || !isRemoval) return { answer }
      // It was deleted there while the two servers had no connection.
      yield* workspaces.disown((yield* HttpRouter.params)["sessionID"]!)
      return { directory: undefined }
    }

    const answer = isConnected(workspace) ? yield* ask(workspace, target) : undefined
    if (answer !== undefined && answer.status !== 404) return { answer }
    // The next reader may have more luck.
    yield* Effect.forkDetach(workspaces.isSyncing(workspace))
    return { directory: undefined }
  })
})
