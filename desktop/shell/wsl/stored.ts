// The distributions whose agent servers the user has added.

import { type WslServerConfig, wslServerID } from "#common/bridge/wsl.ts"
import { isRecord } from "#common/json.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"

const WSL_SERVERS_KEY = "wslServers"

/**
 * Missing or malformed settings give an empty list, not an error.
 */
export function readPersistedServers(settings: Store): WslServerConfig[] {
  const stored = settings.get(WSL_SERVERS_KEY)
  const servers = isRecord(stored) ? stored["servers"] : undefined
  return Array.isArray(servers) ? servers.flatMap((entry) => normalizePersistedServer(entry) ?? []) : []
}

/**
 * Replaces the whole stored list, so pass every server that should remain.
 */
export const persistServers = (settings: Store, servers: WslServerConfig[]) =>
  settings.set(WSL_SERVERS_KEY, { servers })

/**
 * An entry needs a distribution name that isn't empty. A missing or empty id is derived from that
 * name: { distro: "Ubuntu" } gets wslServerID("Ubuntu").
 */
function normalizePersistedServer(entry: unknown): WslServerConfig | undefined {
  if (!isRecord(entry)) return undefined
  const { id, distro } = entry
  if (typeof distro !== "string" || distro === "") return undefined
  return { id: typeof id === "string" && id !== "" ? id : wslServerID(distro), distro }
}
