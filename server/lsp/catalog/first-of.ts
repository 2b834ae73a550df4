import { Effect } from "effect"

/** Tries the searches in their order, until one finds something. */
export const firstOf =
  <Input extends readonly unknown[], A, E, R>(
    ...searches: readonly ((...input: Input) => Effect.Effect<A | undefined, E, R>)[]
  ) =>
  (...input: Input) =>
    Effect.gen(function* () {
      for (const search of searches) {
        const found = yield* search(...input)
        if (found !== undefined) return found
      }
      return undefined
    })
