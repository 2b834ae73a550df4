import { ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"
import type { HealthStatus } from "#renderer/sync/server/health.ts"

/** Sorts the active server first, then healthy, unchecked and unreachable ones. */
export function listServersByHealth(
  servers: readonly ServerConnection[],
  active: ServerKey,
  health: Readonly<Record<ServerKey, HealthStatus | undefined>>
) {
  function rank(server: ServerConnection) {
    const key = ServerConnection.key(server)
    if (key === active) return 0
    if (!health[key]) return 2
    return health[key].healthy ? 1 : 3
  }
  return servers.toSorted((a, b) => rank(a) - rank(b))
}
