// A browser can put no credentials on a websocket. It fetches a ticket that opens one terminal, once.

import { randomBytes } from "node:crypto"
import { Clock, Context, Effect, Layer } from "effect"
import { HttpRouter, HttpServerRequest } from "effect/http"
import { HttpApiError, HttpApiMiddleware } from "effect/http-api"
import { requestedLocation, requestedPlace } from "#server/http/workspace/routing.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { Flag } from "#server/runtime/flag.ts"

const lifetimeMs = 60_000

/** What a ticket is good for. */
interface Grant {
  readonly ptyID: string | undefined
  readonly directory: string
  readonly workspace: string | undefined
}

export class PtyTickets extends Context.Service<
  PtyTickets,
  {
    readonly issue: (grant: Grant) => Effect.Effect<string>
    /** Whether the ticket is known, unexpired, and for this terminal in this place. */
    readonly admits: (ticket: string, wanted: Grant) => Effect.Effect<boolean>
    /** True for the first caller only. */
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
      // An open folder is known by its real path.
      return grant.directory === (yield* Effect.promise(() => realPath(directory).catch(() => directory)))
    }),
    consume: (ticket) => Effect.sync(() => tickets.delete(ticket))
  })
}

/** The ticket in the request's query. An empty one is none. */
export const requestTicket = Effect.map(HttpServerRequest.ParsedSearchParams, ({ ticket }) =>
  ticket ? String(ticket) : undefined
)

/**
 * On a route with this middleware, and on no other, a ticket stands in for the credentials. It must run first: opening
 * the folder that a request names runs that folder's plugins.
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

      /** The server on which a workspace lives has issued the ticket, and checks it. */
      const isForwarded = Effect.fnUntraced(function* (workspaceID: string) {
        // The question where it lives opens its project's folder, which a stranger must not cause.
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
        const isSecond = endpoint.path.startsWith("/api/")
        const place = yield* isSecond ? requestedLocation : requestedPlace
        if (yield* tickets.admits(ticket, { ptyID, ...place })) return yield* route
        // The terminals of the second runtime are those of this server's folders.
        if (!isSecond && place.workspace && (yield* isForwarded(place.workspace))) return yield* route
        return yield* new HttpApiError.Forbidden({})
      })
    })
  )
}
