// Middleware that finds the session, the folder and the workspace of a request.

import { Context, Effect, Layer, Schema } from "effect"
import { HttpRouter, HttpServerRequest } from "effect/http"
import { HttpApiMiddleware } from "effect/http-api"
import { decodeDirectory, directoryHeader, workspaceHeader } from "#common/client/hooks.ts"
import { prefixes } from "#common/identifier.ts"
import type { Session as SessionRecord } from "#common/records/session.ts"
import { Session } from "#server/history/session/session.ts"
import { InvalidRequestError, notFound } from "#server/http/error.ts"
import { makeForward } from "#server/http/workspace/forward.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { NotFoundError, sessionNotFound } from "#server/runtime/error/not-found.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Flag } from "#server/runtime/flag.ts"

/** The query parameters of routes that work in a folder. */
export const WorkspaceRoutingQuery = {
  directory: Schema.optionalKey(Schema.String),
  workspace: Schema.optionalKey(Schema.String)
}

/** The same for routes of the second runtime, whose parameters are named differently. */
export const LocationQuery = {
  "location[directory]": Schema.optionalKey(Schema.String),
  "location[workspace]": Schema.optionalKey(Schema.String)
}

export class WorkspaceRouteContext extends Context.Service<
  WorkspaceRouteContext,
  {
    readonly directory: string
    readonly workspaceID: string | undefined
    /** The session in the path, if it exists. */
    readonly session: SessionRecord | undefined
  }
>()("@kestrune/ExperimentalHttpApiWorkspaceRouteContext") {}

export class WorkspaceRoutingMiddleware extends HttpApiMiddleware.Service<
  WorkspaceRoutingMiddleware,
  { provides: WorkspaceRouteContext }
>()("@kestrune/ExperimentalHttpApiWorkspaceRouting", { error: [InvalidRequestError, notFound] }) {
  static readonly layer = Layer.effect(
    WorkspaceRoutingMiddleware,
    Effect.gen(function* () {
      const sessions = yield* Session
      const workspaces = yield* WorkspaceService
      const forward = yield* makeForward

      return Effect.fnUntraced(function* (route, { endpoint }) {
        const { sessionID } = yield* HttpRouter.params
        const requested = yield* requestedPlace
        const session =
          sessionID === undefined ? undefined : yield* Effect.orElseSucceed(sessions.get(sessionID), () => undefined)
        const serve = (directory: string, workspaceID: string | undefined) =>
          Effect.provideService(route, WorkspaceRouteContext, { directory, workspaceID, session })

        // A session always runs in its own workspace, whatever the request names.
        const requestedID = session?.workspaceID ? undefined : requested.workspace
        if (requestedID && !requestedID.startsWith(prefixes.workspace)) return yield* invalidWorkspace()
        // A server that was started for a workspace serves only that one. Sessions from another computer name a folder
        // there, and run in the server's own folder.
        const ownWorkspaceID = Flag.KESTRUNE_WORKSPACE_ID
        if (ownWorkspaceID && session) {
          const folders = [process.cwd(), ...(yield* workspaces.folders(session.projectID))]
          const isHere = folders.some((folder) => contains(folder, session.directory))
          return yield* serve(isHere ? session.directory : process.cwd(), ownWorkspaceID)
        }
        if (ownWorkspaceID) return yield* serve(requested.directory, ownWorkspaceID)

        const workspaceID = session?.workspaceID ?? requestedID
        const workspace = workspaceID === undefined ? undefined : yield* workspaces.get(workspaceID)
        if (requestedID && !workspace)
          return yield* new NotFoundError({ message: `Workspace not found: ${requestedID}` })
        const forwarded = workspace && (yield* forward(workspace, endpoint))
        if (forwarded !== undefined && "answer" in forwarded) return forwarded.answer
        return yield* serve(forwarded?.directory ?? session?.directory ?? requested.directory, workspaceID)
      })
    })
  )
}

/** Returns the folder and the workspace in the query or the headers of a request. */
const readPlace = (parameter: (name: string) => string) =>
  Effect.gen(function* () {
    const query = yield* HttpServerRequest.ParsedSearchParams
    const { headers } = yield* HttpServerRequest.HttpServerRequest
    const queryValue = (name: string) => firstValue(query[parameter(name)])
    return {
      directory: queryValue("directory") || decodeDirectory(headers[directoryHeader] ?? "") || process.cwd(),
      workspace: queryValue("workspace") || headers[workspaceHeader] || undefined
    }
  })

export const requestedPlace = readPlace((name) => name)
/** The same for routes of the second runtime. */
export const requestedLocation = readPlace((name) => `location[${name}]`)

/** Whether a request names a folder or a workspace. Without one, some routes answer for all open folders. */
export const isPlaceNamed = Effect.gen(function* () {
  const { directory } = yield* HttpServerRequest.ParsedSearchParams
  const { headers } = yield* HttpServerRequest.HttpServerRequest
  const { workspaceID } = yield* WorkspaceRouteContext
  return Boolean(firstValue(directory) || headers[directoryHeader] || workspaceID)
})

/** Returns the session that the middleware has found, or fails if it doesn't exist. */
export const routedSession = (sessionID: string) =>
  WorkspaceRouteContext.use(({ session }) =>
    session ? Effect.succeed(session) : Effect.fail(sessionNotFound(sessionID))
  )

const invalidWorkspace = () =>
  new InvalidRequestError({ message: "Invalid workspace query parameter", kind: "Query", field: "workspace" })

const firstValue = (value: string | readonly string[] | undefined) => (typeof value === "string" ? value : value?.[0])
