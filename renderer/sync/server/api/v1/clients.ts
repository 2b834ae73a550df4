import type { KestruneClient } from "#common/client/client.ts"
import type { At, Given } from "#renderer/sync/server/api/api.ts"

/** The client of a directory, or of the server as a whole. */
export type LegacyClients = (directory?: string) => KestruneClient<true>
/** The client of a call's location, or else the adapter's own. */
export type ClientAt = (input?: Given<At & { directory?: string }>) => KestruneClient<true>
