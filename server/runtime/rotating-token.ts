// Tokens that are exchanged for new ones. From then on the old ones are void, also for other processes.

import { Effect, Fiber } from "effect"
import { Flock } from "#server/runtime/file/directory-lock.ts"

interface Stored<Token, E> {
  readonly token: Token
  /** Where it is running out: gets a new one, and stores it. */
  readonly exchange?: Effect.Effect<Token, E> | undefined
}

/**
 * One caller exchanges the token, and not before another look at what is stored. The exchange goes on when nobody waits
 * for it any more: its answer exists only once.
 */
export function currentToken<Token, E, Failure>(key: string, look: Effect.Effect<Stored<Token, E>, Failure>) {
  const renewed = Effect.flatMap(look, ({ token, exchange = Effect.succeed(token) }) => exchange)
  return Effect.gen(function* () {
    const { token, exchange } = yield* look
    if (exchange === undefined) return token
    return yield* Fiber.join(yield* Effect.forkDetach(Flock.withLock(`token:${key}`, renewed)))
  })
}
