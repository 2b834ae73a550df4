import { Effect } from "effect"
import type { SqlClient } from "effect/sql"

/** Whether the second runtime has ever worked in the session. Both share its record. */
export const isOfSecondRuntime = (db: SqlClient.SqlClient, sessionID: string) =>
  Effect.map(
    // A copied conversation has messages, and nobody has sent it any.
    Effect.orDie(db`
      SELECT 1 WHERE EXISTS (SELECT 1 FROM session_input WHERE session_id = ${sessionID})
        OR EXISTS (SELECT 1 FROM session_message WHERE session_id = ${sessionID})`),
    (used) => used.length > 0
  )
