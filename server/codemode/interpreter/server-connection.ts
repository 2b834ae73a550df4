// The interface from a script to the server.

import type { Outcome } from "#server/codemode/interpreter/value.ts"

export interface ServerConnection {
  readonly log: (line: string) => void
  /** Returns the names below a path in the tree of tools. */
  readonly toolKeys: (path: readonly string[]) => string[]
  /** Starts a call and returns its number at once. The call runs in the background. */
  readonly startCall: (path: readonly string[], args: readonly unknown[]) => number
  readonly cancelCall: (call: number) => void
  /** Returns the next call that has ended, in order of completion. If `wait` is set, it blocks until there is one. */
  readonly nextEndedCall: (wait: boolean) => EndedCall | undefined
}

export interface EndedCall {
  readonly call: number
  readonly outcome: Outcome
}
