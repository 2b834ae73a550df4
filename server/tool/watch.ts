// A running tool call reports here when it changes files, so that its changes can be told from the user's own edits.

import { Context, Effect } from "effect"
import type { Edit } from "#server/project/snapshot/revert/known-edits.ts"

export interface ToolWatch {
  /** Wraps a question to the user. While it is open, the call changes no files. */
  readonly pauseDuring: <A, E>(ask: Effect.Effect<A, E>) => Effect.Effect<A, E>
  /** Run it before the first change to a file. Returns once the call may change files. */
  readonly beforeFirstChange: Effect.Effect<void>
  /** Marks the programs that the call starts. Undefined if nobody asks how long they run. */
  readonly programsID: () => string | undefined
  /** Run it as soon as a program has started that can change files: the user may save some meanwhile. */
  readonly afterStart: (pid: number) => Effect.Effect<void>
  /** The call changes nothing but the files that it passes to `recordEdit`. */
  readonly reportsEdits: () => void
  /** Whether undo brings a file back as it is now. */
  readonly canRevert: (path: string) => Effect.Effect<boolean>
  /** Takes the real path of a file, and its content before and after the change. */
  readonly recordEdit: (place: string, edit: Edit) => void
}

export const ToolWatch = Context.Reference<ToolWatch>("@kestrune/ToolWatch", {
  defaultValue: () => ({
    pauseDuring: (ask) => ask,
    beforeFirstChange: Effect.void,
    programsID: () => undefined,
    afterStart: () => Effect.void,
    reportsEdits: () => {},
    canRevert: () => Effect.succeed(false),
    recordEdit: () => {}
  })
})

/** Marks an operation that waits for the user's answer. */
export const whileWaiting = <A, E>(ask: Effect.Effect<A, E>) =>
  Effect.flatMap(ToolWatch, ({ pauseDuring }) => pauseDuring(ask))
