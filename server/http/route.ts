// What the groups of routes have in common.

import { Effect } from "effect"
import { HttpServerResponse } from "effect/http"
import { OpenApi } from "effect/http-api"

/** What the description of the API says about a route; clients name their methods after the identifier. */
export const operation = (identifier: string, summary: string, description?: string) =>
  OpenApi.annotations({ identifier, summary, description })

/**
 * Sends stored records as they are. They are plain JSON already, and a conversation that holds something odd must still
 * be there to read.
 */
export const asStored = <A, E, R>(records: Effect.Effect<A, E, R>) =>
  Effect.map(records, (value) => HttpServerResponse.jsonUnsafe(value)) as unknown as Effect.Effect<A, E, R>
