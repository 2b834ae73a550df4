/*
 * Answers GET /api/location with the location that the request resolves to. The group declares the
 * route and puts LocationMiddleware in front of it, and the handler reads the result through
 * withLocation.
 */
import { Effect } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { LocationRef } from "#common/records/v2/session.ts"
import { api, operation } from "#server/http/route.ts"
import { LocationMiddleware, withLocation } from "#server/http/v2/location.ts"
import { LocationQuery } from "#server/http/workspace/routing.ts"

export const LocationGroup = HttpApiGroup.make("server.location")
  .add(
    HttpApiEndpoint.get("get", "/api/location", { query: LocationQuery, success: LocationRef }).annotateMerge(
      operation("v2.location.get", "Get location", "Resolve the requested location or the server default location.")
    )
  )
  .middleware(LocationMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "location", description: "Routes of the second runtime." }))

/**
 * The route has nothing to add to the location, so withLocation wraps Effect.void and only the
 * location part of its result is sent.
 */
export const LocationHandlers = HttpApiBuilder.group(api.add(LocationGroup), "server.location", (handlers) =>
  handlers.handleAll({
    get: Effect.fn("LocationHttpApi.get")(() => Effect.map(withLocation(Effect.void), ({ location }) => location))
  })
)
