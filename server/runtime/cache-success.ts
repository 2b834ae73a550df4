import { type Context, Effect, Fiber } from "effect"

/** Concurrent callers share one run, which continues if the first caller is interrupted. Retries failed work. */
export function cacheSuccess<A, E, R>(context: Context.Context<R>, work: Effect.Effect<A, E, R>): Effect.Effect<A, E> {
  let fiber: Fiber.Fiber<A, E> | undefined
  return Effect.suspend(() => {
    if (fiber === undefined || fiber.pollUnsafe()?._tag === "Failure") fiber = Effect.runForkWith(context)(work)
    return Fiber.join(fiber)
  })
}
