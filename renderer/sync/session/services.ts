/*
 * Groups what the session modules are given: the data to read, the function that changes it, the
 * event journal and the reader for requests.
 */
import type { Journal } from "#renderer/sync/read/journal.ts"
import type { SessionReader } from "#renderer/sync/read/reader.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import type { SessionData, UpdateSessions } from "#renderer/sync/session/data.ts"

/** Shared by the modules of the session store. */
export interface SessionServices {
  readonly data: Readonly<SessionData>
  readonly update: UpdateSessions
  readonly journal: Journal<ServerEvent>
  readonly reader: SessionReader
}
