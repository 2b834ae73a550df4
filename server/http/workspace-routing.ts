// Which session, folder and workspace a request speaks of.

import { Context, Effect, Layer, Schema } from "effect"
import { HttpRouter, HttpServerRequest } from "effect/http"
import { HttpApiMiddleware } from "effect/http-api"
import { decodeDirectory, directoryHeader, workspaceHeader } from "#common/client/hooks.ts"
import { prefixes } from "#common/identifier.ts"
import { type Session as SessionRecord } from "#common/session.ts"
import { Session } from "#server/history/session/session.ts"
import { InvalidRequestError, notFound } from "#server/http/error.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { Flag } from "#server/runtime/flag.ts"

/** The query of every route that works in a folder. */
export const WorkspaceRoutingQuery = {
  directory: Schema.optionalKey(Schema.String),
  workspace: Schema.optionalKey(Schema.String)
}

export class WorkspaceRouteContext extends Context.Service<
  WorkspaceRouteContext,
  {
    readonly directory: string
    readonly workspaceID: string | undefined
    /** The one that the path names, if it exists. */
    readonly session: SessionRecord | undefined
  }
>()("@kestrune/ExperimentalHttpApiWorkspaceRouteContext") {}

export class WorkspaceRoutingMiddleware extends HttpApiMiddleware.Service<
  WorkspaceRoutingMiddleware,
  { provides: WorkspaceRouteContext }
>()("@kestrune/ExperimentalHttpApiWorkspaceRouting", { error: [InvalidRequestError, notFound] }) {
  static readonly layer = Layer.effect(
    WorkspaceRoutingMiddleware,
    Effect.map(Session, (sessions) =>
      Effect.fnUntraced(function* (route) {
        const { sessionID } = yield* HttpRouter.params
        const requested = yield* requestedPlace
        const session =
          sessionID === undefined ? undefined : yield* Effect.orElseSucceed(sessions.get(sessionID), () => undefined)

        // A session's work belongs where the session was begun, whatever else the request names.
        const directory = session?.directory ?? requested.directory
        const named = session?.workspaceID ? undefined : requested.workspace
        const own = Flag.KESTRUNE_WORKSPACE_ID
        if (named && !named.startsWith(prefixes.workspace)) return yield* invalidWorkspace()
        // A server knows no workspace but the one that it was started for.
        if (named && !own) return yield* new NotFoundError({ message: `Workspace not found: ${named}` })

        const workspaceID = own || session?.workspaceID
        return yield* Effect.provideService(route, WorkspaceRouteContext, { directory, workspaceID, session })
      })
    )
  )
}

/** The folder and the workspace that a request names, in its query or else in its headers. */
const placeIn = (parameter: (name: string) => string) =>
  Effect.gen(function* () {
    const query = yield* HttpServerRequest.ParsedSearchParams
    const { headers } = yield* HttpServerRequest.HttpServerRequest
    const named = (name: string) => first(query[parameter(name)])
    return {
      directory: named("directory") || decodeDirectory(headers[directoryHeader] ?? "") || process.cwd(),
      workspace: named("workspace") || headers[workspaceHeader] || undefined
    }
  })

export const requestedPlace = placeIn((name) => name)
/** Likewise for the routes of the second runtime. */
export const requestedLocation = placeIn((name) => `location[${name}]`)

/** The session that routing has found for the path's identifier. */
export const routedSession = (sessionID: string) =>
  WorkspaceRouteContext.use(({ session }) =>
    session ? Effect.succeed(session) : Effect.fail(new NotFoundError({ message: `Session not found: ${sessionID}` }))
  )

const invalidWorkspace = () =>
  new InvalidRequestError({ message: "Invalid workspace query parameter", kind: "Query", field: "workspace" })

const first = (value: string | ReadonlyArray<string> | undefined) => (typeof value === "string" ? value : value?.[0])
