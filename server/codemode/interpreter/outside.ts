// What a script can reach of the world.

import type { Outcome } from "#server/codemode/interpreter/value.ts"

export interface Outside {
  readonly log: (line: string) => void
  /** The names below a path of the tool tree. */
  readonly toolKeys: (path: readonly string[]) => string[]
  /** Answers the call's number at once; the call goes on beside the script. */
  readonly startCall: (path: readonly string[], args: readonly unknown[]) => number
  readonly cancelCall: (call: number) => void
  /** Calls that have ended, one at a time, in that order. It stands still until there is one if `wait` is set. */
  readonly nextEnded: (wait: boolean) => EndedCall | undefined
}

export interface EndedCall {
  readonly call: number
  readonly outcome: Outcome
}
