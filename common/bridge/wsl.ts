// Agent servers inside Windows' Linux distributions: what the main process knows of them, and what pages can ask for.

import { event, request } from "#common/bridge/row.ts"

/** Replaced as a whole with every change. */
export interface WslServersState {
  /** Absent until it has been probed. */
  runtime?: WslRuntime
  installed: InstalledDistro[]
  /** Those that can be installed. */
  online: OnlineDistro[]
  /** By the distribution's name, as are the checks. */
  distroProbes: Record<string, DistroProbe>
  kestruneChecks: Record<string, KestruneCheck>
  /** WSL has been installed, and works once Windows has restarted. */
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
  /** Of WSL; null when the list gives none. */
  version: number | null
  isDefault: boolean
}

export interface OnlineDistro {
  name: string
  label: string
}

/** The agent server's installer needs all three. */
export interface DistroProbe {
  name: string
  canExecute: boolean
  hasBash: boolean
  hasCurl: boolean
  error: string | null
}

/** The agent server inside a distribution, which should have the desktop's version. */
export interface KestruneCheck {
  distro: string
  resolvedPath: string | null
  version: string | null
  expectedVersion: string
  /** Null when its version could not be read. */
  matchesDesktop: boolean | null
  error: string | null
}

interface WslServer {
  config: WslServerConfig
  runtime: WslServerRuntime
}

export interface WslServerConfig {
  /** Also the key of its connection. */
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

/** One server for each distribution. */
export const wslServerID = (distro: string) => `wsl:${distro}`

export const WSL_REQUESTS = {
  "bridge.wslSubscribe": request<() => void>("wsl-servers-subscribe"),
  "bridge.wslUnsubscribe": request<() => void>("wsl-servers-unsubscribe"),
  "wslServers.getState": request<() => WslServersState>("wsl-servers-get-state"),
  "wslServers.probeRuntime": request<() => void>("wsl-servers-probe-runtime"),
  /** Reads both lists anew, and forgets what was found out about the distributions. */
  "wslServers.refreshDistros": request<() => void>("wsl-servers-refresh-distros"),
  "wslServers.installWsl": request<() => void>("wsl-servers-install-wsl"),
  "wslServers.installDistro": request<(distro: string) => void>("wsl-servers-install-distro"),
  "wslServers.probeAddable": request<(distros: string[]) => void>("wsl-servers-probe-addable"),
  "wslServers.installKestrune": request<(distro: string) => void>("wsl-servers-install-kestrune"),
  "wslServers.openTerminal": request<(distro: string) => void>("wsl-servers-open-terminal"),
  /** Answers before the server has started. */
  "wslServers.addServer": request<(distro: string) => WslServerConfig>("wsl-servers-add-server"),
  "wslServers.removeServer": request<(id: string) => void>("wsl-servers-remove-server"),
  "wslServers.startServer": request<(id: string) => void>("wsl-servers-start-server")
}

export const WSL_EVENTS = { "bridge.onWslEvent": event<WslServersEvent>("wsl-servers-event") }

/** Members of the pages' bridge that need more than their row. */
export interface WslMembers {
  /** Hears of changes, not of the state at the beginning. */
  "wslServers.subscribe": (tell: (event: WslServersEvent) => void) => () => void
}
