// What whoever watches over the files is told by a running tool call, so that the user's own edits are not taken for the
// agent's.

import { Context, Deferred, Effect } from "effect"

export interface ToolWatch {
  /** Wraps a wait for the user's answer: until then the call does nothing. */
  readonly waiting: <A, E>(answer: Effect.Effect<A, E>) => Effect.Effect<A, E>
  /** What came before was preparation. */
  readonly begins: () => void
  /** The real paths of the files that the call is about to change. It changes no others. */
  readonly changes: (places: ReadonlyArray<string>) => void
}

export const ToolWatch = Context.Reference<ToolWatch>("@kestrune/ToolWatch", {
  defaultValue: () => ({ waiting: (answer) => answer, begins: () => {}, changes: () => {} })
})

export const answerOf = <A, E>(answer: Deferred.Deferred<A, E>) =>
  Effect.flatMap(ToolWatch, ({ waiting }) => waiting(Deferred.await(answer)))
