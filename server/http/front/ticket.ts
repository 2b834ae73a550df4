// Issues tickets for terminals. Browsers can't send credentials with a WebSocket, so a page first requests a ticket
// that opens one terminal once.

import { randomBytes } from "node:crypto"
import { Clock, Context, Effect, Layer } from "effect"
import { HttpRouter, HttpServerRequest } from "effect/http"
import { HttpApiError, HttpApiMiddleware } from "effect/http-api"
import { requestedLocation, requestedPlace } from "#server/http/workspace/routing.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { Flag } from "#server/runtime/flag.ts"

const lifetimeMs = 60_000

/** The terminal for which a ticket is valid. */
interface Grant {
  readonly ptyID: string | undefined
  readonly directory: string
  readonly workspace: string | undefined
}

export class PtyTickets extends Context.Service<
  PtyTickets,
  {
    readonly issue: (grant: Grant) => Effect.Effect<string>
    /** Whether the ticket exists, hasn't expired, and belongs to this terminal and folder. */
    readonly admits: (ticket: string, wanted: Grant) => Effect.Effect<boolean>
    /** Invalidates the ticket. Returns true only for the first caller. */
    readonly consume: (ticket: string) => Effect.Effect<boolean>
  }
>()("@kestrune/http/PtyTickets") {
  static readonly layer = Layer.sync(PtyTickets, make)
}

function make() {
  const tickets = new Map<string, Grant & { readonly expires: number }>()

  const dropExpired = Effect.map(Clock.currentTimeMillis, (now) => {
    for (const [ticket, { expires }] of tickets) if (expires <= now) tickets.delete(ticket)
    return now
  })

  return PtyTickets.of({
    issue: Effect.fnUntraced(function* (grant) {
      const ticket = randomBytes(24).toString("base64url")
      tickets.set(ticket, { ...grant, expires: (yield* dropExpired) + lifetimeMs })
      return ticket
    }),
    admits: Effect.fnUntraced(function* (ticket, { ptyID, directory, workspace }) {
      yield* dropExpired
      const grant = tickets.get(ticket)
      if (grant === undefined || grant.ptyID !== ptyID || grant.workspace !== workspace) return false
      // Instances are stored under their real path.
      return grant.directory === (yield* Effect.promise(() => realPath(directory).catch(() => directory)))
    }),
    consume: (ticket) => Effect.sync(() => tickets.delete(ticket))
  })
}

/** Returns the ticket in the request's query, or undefined if it is missing or empty. */
export const requestTicket = Effect.map(HttpServerRequest.ParsedSearchParams, ({ ticket }) =>
  ticket ? String(ticket) : undefined
)

/**
 * Accepts a ticket in place of credentials, on routes with this middleware only. It must run first, since opening the
 * request's folder runs its plugins.
 */
export class PtyConnectAuthorization extends HttpApiMiddleware.Service<PtyConnectAuthorization>()(
  "@kestrune/ExperimentalHttpApiPtyConnectAuthorization",
  { error: HttpApiError.ForbiddenNoContent }
) {
  static readonly layer = Layer.effect(
    PtyConnectAuthorization,
    Effect.gen(function* () {
      const tickets = yield* PtyTickets
      const workspaces = yield* WorkspaceService

      /** Whether another server has issued the ticket, and will check it. */
      const isForwarded = Effect.fnUntraced(function* (workspaceID: string) {
        // Resolving the workspace's target opens its project's folder, which an unauthenticated request must not cause.
        const isFollowed = workspaces.status().some((followed) => followed.workspaceID === workspaceID)
        if (!isFollowed || Flag.KESTRUNE_WORKSPACE_ID) return false
        const workspace = yield* workspaces.get(workspaceID)
        const target = workspace && (yield* Effect.orElseSucceed(workspaces.target(workspace), () => undefined))
        return target?.type === "remote"
      })

      return Effect.fnUntraced(function* (route, { endpoint }) {
        const ticket = yield* requestTicket
        if (ticket === undefined) return yield* route
        const { ptyID } = yield* HttpRouter.params
        const isSecondApi = endpoint.path.startsWith("/api/")
        const place = yield* isSecondApi ? requestedLocation : requestedPlace
        if (yield* tickets.admits(ticket, { ptyID, ...place })) return yield* route
        // The second runtime only has terminals on this server.
        if (!isSecondApi && place.workspace && (yield* isForwarded(place.workspace))) return yield* route
        return yield* new HttpApiError.Forbidden({})
      })
    })
  )
}
