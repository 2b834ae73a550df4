import { Effect } from "effect"
import { type SqlClient } from "effect/sql"

/** Whether the second runtime has ever worked in the session. Both share its record. */
export const isOfSecondRuntime = (db: SqlClient.SqlClient, sessionID: string) =>
  Effect.map(
    Effect.orDie(db`SELECT 1 FROM session_input WHERE session_id = ${sessionID} LIMIT 1`),
    (inputs) => inputs.length > 0
  )
