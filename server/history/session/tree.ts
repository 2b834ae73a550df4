import { Effect } from "effect"
import type { Session } from "#server/history/session/session.ts"

/** Stops a session, and then its child sessions, recursively. */
export const stopTree = Effect.fnUntraced(function* (
  sessions: Session["Service"],
  sessionID: string,
  stop: (sessionID: string) => Effect.Effect<void>
): Effect.fn.Return<void> {
  yield* stop(sessionID)
  for (const child of yield* sessions.children(sessionID)) yield* stopTree(sessions, child.id, stop)
})
