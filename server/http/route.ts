// Helpers that the route groups share.

import { Context, Effect, type Latch } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApi, OpenApi } from "effect/http-api"

/** The API without any route groups. */
export const api = HttpApi.make("kestrune").annotateMerge(
  OpenApi.annotations({ title: "kestrune", version: "1.0.0", description: "kestrune api" })
)

/** The documentation of a route in the OpenAPI document. Clients name their methods after the identifier. */
export const operation = (identifier: string, summary: string, description?: string) =>
  OpenApi.annotations({ identifier, summary, description })

/**
 * Sends stored records without validating them. They are plain JSON, and a conversation with an invalid record must
 * still be readable.
 */
export const sendUnvalidated = <A, E, R>(records: Effect.Effect<A, E, R>) =>
  Effect.map(records, (value) => HttpServerResponse.jsonUnsafe(value)) as unknown as Effect.Effect<A, E, R>

/** Opens when the server stops, so that long responses can end. */
export class ServerStopping extends Context.Service<ServerStopping, Latch.Latch>()("@kestrune/http/ServerStopping") {}
