import { type Context, Effect, Fiber } from "effect"

/** What the first caller begins serves all, and goes on without her. Work that has failed is begun anew by the next. */
export function once<A, E, R>(context: Context.Context<R>, work: Effect.Effect<A, E, R>): Effect.Effect<A, E> {
  let begun: Fiber.Fiber<A, E> | undefined
  return Effect.suspend(() => {
    if (begun === undefined || begun.pollUnsafe()?._tag === "Failure") begun = Effect.runForkWith(context)(work)
    return Fiber.join(begun)
  })
}
