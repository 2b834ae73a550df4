import { Effect } from "effect"
import type { SqlClient } from "effect/sql"

/** Whether the second runtime was ever used in the session. Both runtimes share the session's record. */
export const isOfSecondRuntime = (db: SqlClient.SqlClient, sessionID: string) =>
  Effect.map(
    // A copied conversation can have messages without ever having received a prompt.
    Effect.orDie(db`
      SELECT 1 WHERE EXISTS (SELECT 1 FROM session_input WHERE session_id = ${sessionID})
        OR EXISTS (SELECT 1 FROM session_message WHERE session_id = ${sessionID})`),
    (used) => used.length > 0
  )
