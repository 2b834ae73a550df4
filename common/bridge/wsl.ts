// Agent servers in Linux distributions under Windows: their state, and the requests of the pages.

import { event, request } from "#common/bridge/row.ts"

/** Every change replaces the whole object. */
export interface WslServersState {
  /** Absent until WSL was checked. */
  runtime?: WslRuntime
  installed: InstalledDistro[]
  /** The distributions that can be installed. */
  online: OnlineDistro[]
  /** By name of the distribution, like `kestruneChecks`. */
  distroProbes: Record<string, DistroProbe>
  kestruneChecks: Record<string, KestruneCheck>
  /** WSL was installed, but works only after Windows has restarted. */
  pendingRestart: boolean
  servers: WslServer[]
  job: WslJob | null
}

export interface WslRuntime {
  available: boolean
  version: string | null
  error: string | null
}

export interface InstalledDistro {
  name: string
  /** The version of WSL that runs it, or null if unknown. */
  version: number | null
  isDefault: boolean
}

export interface OnlineDistro {
  name: string
  label: string
}

/** The installer of the agent server needs all three capabilities. */
export interface DistroProbe {
  name: string
  canExecute: boolean
  hasBash: boolean
  hasCurl: boolean
  error: string | null
}

/** The agent server in a distribution. Its version should match that of the desktop app. */
export interface KestruneCheck {
  distro: string
  resolvedPath: string | null
  version: string | null
  expectedVersion: string
  /** Null if the version could not be read. */
  matchesDesktop: boolean | null
  error: string | null
}

interface WslServer {
  config: WslServerConfig
  runtime: WslServerRuntime
}

export interface WslServerConfig {
  /** Also the key of the connection to this server. */
  id: string
  distro: string
}

export type WslServerRuntime =
  | { kind: "stopped" | "starting" }
  | { kind: "ready"; url: string; username: string | null; password: string | null }
  | { kind: "failed"; message: string }

type WslJob = WslTask & { startedAt: number }

export type WslTask =
  | { kind: "runtime" | "install-wsl" }
  | { kind: "install-distro" | "install-kestrune"; distro: string }
  | { kind: "probe-addable"; distros: string[] }

export interface WslServersEvent {
  type: "state"
  state: WslServersState
}

/** Each distribution has at most one server. */
export const wslServerID = (distro: string) => `wsl:${distro}`

export const WSL_REQUESTS = {
  "bridge.wslSubscribe": request<() => void>("wsl-servers-subscribe"),
  "bridge.wslUnsubscribe": request<() => void>("wsl-servers-unsubscribe"),
  "wslServers.getState": request<() => WslServersState>("wsl-servers-get-state"),
  "wslServers.probeRuntime": request<() => void>("wsl-servers-probe-runtime"),
  /** Reads both lists again, and resets the results of all checks. */
  "wslServers.refreshDistros": request<() => void>("wsl-servers-refresh-distros"),
  "wslServers.installWsl": request<() => void>("wsl-servers-install-wsl"),
  "wslServers.installDistro": request<(distro: string) => void>("wsl-servers-install-distro"),
  "wslServers.probeAddable": request<(distros: string[]) => void>("wsl-servers-probe-addable"),
  "wslServers.installKestrune": request<(distro: string) => void>("wsl-servers-install-kestrune"),
  "wslServers.openTerminal": request<(distro: string) => void>("wsl-servers-open-terminal"),
  /** Resolves before the server has started. */
  "wslServers.addServer": request<(distro: string) => WslServerConfig>("wsl-servers-add-server"),
  "wslServers.removeServer": request<(id: string) => void>("wsl-servers-remove-server"),
  "wslServers.startServer": request<(id: string) => void>("wsl-servers-start-server")
}

export const WSL_EVENTS = { "bridge.onWslEvent": event<WslServersEvent>("wsl-servers-event") }

/** Functions of the bridge that need code besides their row. */
export interface WslMembers {
  /** Reports changes, but not the initial state. */
  "wslServers.subscribe": (callback: (event: WslServersEvent) => void) => () => void
}
