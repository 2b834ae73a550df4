// Validates tools for the registries of a location and of the whole application.

import { Effect, Schema } from "effect"
import type { ToolV2 } from "#server/tool/v2/tool.ts"

/** A new object for each registration. Its identity tells whether a call was made for the current tool. */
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

/** Registers all tools or none. */
export const register = <A, E, R>(
  tools: ToolSet,
  add: (registrations: ReadonlyMap<string, Registration>) => Effect.Effect<A, E, R>
) =>
  Effect.gen(function* () {
    const names = Object.keys(tools)
    if (names.length === 0) return
    // Providers reject other names.
    const invalid = names.find((name) => !/^[\w-]{1,64}$/.test(name))
    if (invalid !== undefined) return yield* new InvalidToolNameError({ name: invalid })
    yield* add(new Map(Object.entries(tools).map(([name, tool]) => [name, { tool }])))
  })
