// How a request proves who sends it. Headers that the user has set hold over these.

import { Effect } from "effect"
import { type LLMError } from "#server/llm/error.ts"
import { type HttpCall } from "#server/llm/transport/transport.ts"

/** Gives the headers to send. */
export type Auth = (call: HttpCall) => Effect.Effect<HttpCall["headers"], LLMError>

export const header =
  (name: string, secret: string): Auth =>
  ({ headers }) =>
    Effect.succeed({ [name]: secret, ...headers })

export const bearer = (secret: string) => header("authorization", `Bearer ${secret}`)
