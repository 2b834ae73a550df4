// What whoever watches over the files is told by a running tool call, so that the user's own edits are not taken for the
// agent's.

import { Context, Effect } from "effect"

export interface ToolWatch {
  /** Wraps an ask: until the user has answered, the call does nothing. */
  readonly waiting: <A, E>(ask: Effect.Effect<A, E>) => Effect.Effect<A, E>
  /** Returns once the call may change files. What came before was preparation. */
  readonly begins: Effect.Effect<void>
  /** The real paths of the files that the call is about to change. It changes no others. */
  readonly changes: (places: readonly string[]) => void
}

export const ToolWatch = Context.Reference<ToolWatch>("@kestrune/ToolWatch", {
  defaultValue: () => ({ waiting: (ask) => ask, begins: Effect.void, changes: () => {} })
})

/** For whatever puts something before the user and waits for her answer. */
export const whileWaiting = <A, E>(ask: Effect.Effect<A, E>) => Effect.flatMap(ToolWatch, ({ waiting }) => waiting(ask))
