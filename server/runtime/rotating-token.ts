// Refresh tokens that can be used only once: the exchange invalidates the old token, for other processes too.

import { Effect, Fiber } from "effect"
import { Flock } from "#server/runtime/file/directory-lock.ts"

interface StoredToken<Token, E> {
  readonly token: Token
  /** Set if the token is about to expire. Gets a new one and stores it. */
  readonly exchange?: Effect.Effect<Token, E> | undefined
}

/**
 * Returns the token, renewed if necessary. Only one process at a time exchanges it, after reading it again. The
 * exchange continues if the caller is interrupted, because the new token is sent only once.
 */
export function currentToken<Token, E, Failure>(key: string, readToken: Effect.Effect<StoredToken<Token, E>, Failure>) {
  const renewed = Effect.flatMap(readToken, ({ token, exchange = Effect.succeed(token) }) => exchange)
  return Effect.gen(function* () {
    const { token, exchange } = yield* readToken
    if (exchange === undefined) return token
    return yield* Fiber.join(yield* Effect.forkDetach(Flock.withLock(`token:${key}`, renewed)))
  })
}
