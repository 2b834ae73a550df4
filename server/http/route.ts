// What the groups of routes have in common.

import { Context, Effect, type Latch } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApi, OpenApi } from "effect/http-api"

/** The description of the API, before the groups are added to it. */
export const api = HttpApi.make("kestrune").annotateMerge(
  OpenApi.annotations({ title: "kestrune", version: "1.0.0", description: "kestrune api" })
)

/** What the description of the API says about a route; clients name their methods after the identifier. */
export const operation = (identifier: string, summary: string, description?: string) =>
  OpenApi.annotations({ identifier, summary, description })

/**
 * Sends stored records as they are. They are plain JSON already, and a conversation that holds something odd must still
 * be there to read.
 */
export const asStored = <A, E, R>(records: Effect.Effect<A, E, R>) =>
  Effect.map(records, (value) => HttpServerResponse.jsonUnsafe(value)) as unknown as Effect.Effect<A, E, R>

/** Opens when the server stops, for answers that would last much longer. */
export class ServerStopping extends Context.Service<ServerStopping, Latch.Latch>()("@kestrune/http/ServerStopping") {}
