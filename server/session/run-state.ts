// One runner for each session: a prompt starts it or joins it, and nothing falls between.

import { Context, Effect, Schema } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class SessionBusyError extends Schema.TaggedError<SessionBusyError>()("SessionBusyError", {
  sessionID: Schema.String
}) {}

/** What a run tells its runner: the newest user message that it has read, so that a later one is not left unanswered. */
export interface Run {
  readonly sawMessage: (messageID: string) => void
}

export class SessionRunState extends Context.Service<
  SessionRunState,
  {
    /**
     * Starts the work as the session's run, or joins the one that is going; returns the result of the run that has seen
     * `messageID`. Runs belong to the directory instance, not to the caller. Every waiter of a cancelled run gets the
     * result of its own `onInterrupt`.
     */
    readonly ensureRunning: <A, E>(input: {
      readonly sessionID: string
      readonly messageID: string
      readonly work: (run: Run) => Effect.Effect<A, E>
      readonly onInterrupt: Effect.Effect<A, E>
    }) => Effect.Effect<A, E>
    /** Ends when the run and its clean-up have ended. */
    readonly cancel: (sessionID: string) => Effect.Effect<void>
    readonly assertNotBusy: (sessionID: string) => Effect.Effect<void, SessionBusyError>
  }
>()("@kestrune/SessionRunState") {
  static readonly node = LayerNode.unbound(SessionRunState)
}
