/*
 * Answers the WSL requests where WSL can't run. Reading the state gives a fixed snapshot with an
 * unavailable runtime and empty lists, and requests that would probe, install or change something
 * reject with the same message. A subscriber gets the snapshot pushed once, so unsubscribing has
 * nothing to undo.
 */
import type { WSL_REQUESTS, WslServersState } from "#common/bridge/wsl.ts"
import { push } from "#desktop/shell/bridge/push.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

/**
 * Creates the rejection per call. One shared promise, rejected at load, would count as unhandled
 * before anyone asked.
 */
const refuse = () => Promise.reject(new Error(nativeT("desktop.wsl.error.windowsOnly")))

const state = (): WslServersState => ({
  runtime: { available: false, version: null, error: nativeT("desktop.wsl.error.windowsOnly") },
  installed: [],
  online: [],
  distroProbes: {},
  kestruneChecks: {},
  pendingRestart: false,
  servers: [],
  job: null
})

/** For every system but Windows. */
export const unavailableWslHandlers: Pick<Handlers, keyof typeof WSL_REQUESTS> = {
  "bridge.wslSubscribe": ({ window }) => push(window, "bridge.onWslEvent", { type: "state", state: state() }),
  "bridge.wslUnsubscribe": () => undefined,
  "wslServers.getState": state,
  "wslServers.probeRuntime": refuse,
  "wslServers.refreshDistros": refuse,
  "wslServers.installWsl": refuse,
  "wslServers.installDistro": refuse,
  "wslServers.probeAddable": refuse,
  "wslServers.installKestrune": refuse,
  "wslServers.openTerminal": refuse,
  "wslServers.addServer": refuse,
  "wslServers.removeServer": refuse,
  "wslServers.startServer": refuse
}
