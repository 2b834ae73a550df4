// How tools get into a registry, whether it is that of a location or that of the whole application.

import { Effect, Schema } from "effect"
import type { ToolV2 } from "#server/tool/v2/tool.ts"

/** Made anew each time that a tool is registered: it tells a stale call from a current one. */
export interface Registration {
  readonly tool: ToolV2
}

export type ToolSet = Readonly<Record<string, ToolV2>>

export class InvalidToolNameError extends Schema.TaggedError<InvalidToolNameError>()("ToolV2.InvalidNameError", {
  name: Schema.String
}) {
  override get message() {
    return `Invalid tool name: ${JSON.stringify(this.name)}. It has 1 to 64 letters, digits, "_" and "-".`
  }
}

/** Either all of the tools or none. */
export const register = <A, E, R>(
  tools: ToolSet,
  add: (registrations: ReadonlyMap<string, Registration>) => Effect.Effect<A, E, R>
) =>
  Effect.gen(function* () {
    const names = Object.keys(tools)
    if (names.length === 0) return
    // No provider takes others.
    const invalid = names.find((name) => !/^[\w-]{1,64}$/.test(name))
    if (invalid !== undefined) return yield* new InvalidToolNameError({ name: invalid })
    yield* add(new Map(Object.entries(tools).map(([name, tool]) => [name, { tool }])))
  })
