import type {
  DistroProbe,
  KestruneCheck,
  WslServerConfig,
  WslServerRuntime,
  WslServersEvent,
  WslServersState
} from "#common/bridge/wsl.ts"

/** Everybody who has subscribed gets the whole state with every change. */
export function createWslState(added: WslServerConfig[] = []) {
  let state: WslServersState = {
    installed: [],
    online: [],
    distroProbes: {},
    kestruneChecks: {},
    pendingRestart: false,
    servers: added.map((config) => ({ config, runtime: { kind: "stopped" } })),
    job: null
  }
  const subscribers = new Set<(event: WslServersEvent) => void>()

  function update(change: Partial<WslServersState>) {
    state = { ...state, ...change }
    for (const tell of subscribers) tell({ type: "state", state })
  }

  return {
    get: () => state,
    update,
    setRuntime: (id: string, runtime: WslServerRuntime) =>
      update({ servers: state.servers.map((server) => (server.config.id === id ? { ...server, runtime } : server)) }),
    withProbes: (probes: DistroProbe[]) => ({
      ...state.distroProbes,
      ...Object.fromEntries(probes.map((probe) => [probe.name, probe]))
    }),
    withChecks: (checks: KestruneCheck[]) => ({
      ...state.kestruneChecks,
      ...Object.fromEntries(checks.map((check) => [check.distro, check]))
    }),
    subscribe(tell: (event: WslServersEvent) => void) {
      subscribers.add(tell)
      return () => void subscribers.delete(tell)
    }
  }
}
