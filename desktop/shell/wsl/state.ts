/*
 * Holds the WSL state in memory and keeps the list of added servers in the settings store. Changes
 * go through update, which replaces the state object and then calls the subscribers synchronously.
 * Stored servers are checked entry by entry when read, and each one given to createWslState begins
 * as stopped.
 */
import {
  type DistroProbe,
  type KestruneCheck,
  type WslServerConfig,
  wslServerID,
  type WslServerRuntime,
  type WslServersEvent,
  type WslServersState
} from "#common/bridge/wsl.ts"
import { isRecord } from "#common/json.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"

const WSL_SERVERS_KEY = "wslServers"

/** The state of all distributions and servers. Subscribers get the complete state after every change. */
export function createWslState(configs: WslServerConfig[] = []) {
  let state: WslServersState = {
    installed: [],
    online: [],
    distroProbes: {},
    kestruneChecks: {},
    pendingRestart: false,
    servers: configs.map((config) => ({ config, runtime: { kind: "stopped" } })),
    job: null
  }
  const subscribers = new Set<(event: WslServersEvent) => void>()

  // Merges only the top level, so a changed list or record must be passed whole. A state obtained
  // earlier isn't altered.
  function update(change: Partial<WslServersState>) {
    state = { ...state, ...change }
    for (const subscriber of subscribers) subscriber({ type: "state", state })
  }

  return {
    get: () => state,
    update,
    // An unknown id changes no server, but subscribers are still called.
    setRuntime: (id: string, runtime: WslServerRuntime) =>
      update({ servers: state.servers.map((server) => (server.config.id === id ? { ...server, runtime } : server)) }),
    // Only returns the merged record; the caller must pass it to update. With probes of A and B
    // stored, a new probe of B replaces that one and keeps A.
    withProbes: (probes: DistroProbe[]) => ({
      ...state.distroProbes,
      ...Object.fromEntries(probes.map((probe) => [probe.name, probe]))
    }),
    withChecks: (checks: KestruneCheck[]) => ({
      ...state.kestruneChecks,
      ...Object.fromEntries(checks.map((check) => [check.distro, check]))
    }),
    // A new subscriber hears nothing until the next change; get returns the present state.
    subscribe(subscriber: (event: WslServersEvent) => void) {
      subscribers.add(subscriber)
      return () => void subscribers.delete(subscriber)
    }
  }
}

/** Returns the servers that the user has added. */
export function readPersistedServers(settings: Store): WslServerConfig[] {
  const stored = settings.get(WSL_SERVERS_KEY)
  const servers = isRecord(stored) ? stored["servers"] : undefined
  return Array.isArray(servers) ? servers.flatMap((entry) => normalizePersistedServer(entry) ?? []) : []
}

export const persistServers = (settings: Store, servers: WslServerConfig[]) =>
  settings.set(WSL_SERVERS_KEY, { servers })

/**
 * An invalid entry gives undefined, which the caller turns into an empty list, so it vanishes
 * without affecting the others.
 */
function normalizePersistedServer(entry: unknown): WslServerConfig | undefined {
  if (!isRecord(entry)) return undefined
  const { id, distro } = entry
  if (typeof distro !== "string" || distro === "") return undefined
  return { id: typeof id === "string" && id !== "" ? id : wslServerID(distro), distro }
}
