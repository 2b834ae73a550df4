import type { WSL_REQUESTS, WslServersState } from "#common/bridge/wsl.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { windowSubscriptions } from "#desktop/shell/bridge/subscriptions.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import type { WslServersController } from "#desktop/shell/wsl/controller.ts"
import { createWslState } from "#desktop/shell/wsl/state.ts"

type WslHandlers = Pick<Handlers, keyof typeof WSL_REQUESTS>

export function wslHandlers(wsl: WslServersController): WslHandlers {
  const subscriptions = windowSubscriptions((window) =>
    wsl.subscribe((event) => pushEvent(window, "bridge.onWslEvent", event))
  )
  return {
    "bridge.wslSubscribe": subscriptions.start,
    "bridge.wslUnsubscribe": subscriptions.end,
    "wslServers.getState": wsl.getState,
    "wslServers.probeRuntime": wsl.probeRuntime,
    "wslServers.refreshDistros": wsl.refreshDistros,
    "wslServers.installWsl": wsl.installWsl,
    "wslServers.installDistro": (_, distro) => wsl.installDistro(text("distro", distro)),
    "wslServers.probeAddable": (_, distros) => wsl.probeAddable(texts("distro", distros)),
    "wslServers.installKestrune": (_, distro) => wsl.installKestrune(text("distro", distro)),
    "wslServers.openTerminal": (_, distro) => wsl.openTerminal(text("distro", distro)),
    "wslServers.addServer": (_, distro) => wsl.addServer(text("distro", distro)),
    "wslServers.removeServer": (_, id) => wsl.removeServer(text("server id", id)),
    "wslServers.startServer": (_, id) => wsl.startServer(text("server id", id))
  }
}

function text(name: string, value: unknown) {
  if (typeof value === "string") return value
  throw new Error(`Invalid ${name}`)
}

function texts(name: string, values: unknown) {
  if (Array.isArray(values)) return values.map((value) => text(name, value))
  throw new Error(`Invalid ${name}`)
}

/** The handlers for systems other than Windows. */
export const unavailableWslHandlers: WslHandlers = {
  "bridge.wslSubscribe": ({ window }) => pushEvent(window, "bridge.onWslEvent", { type: "state", state: noWsl() }),
  "bridge.wslUnsubscribe": () => undefined,
  "wslServers.getState": noWsl,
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

function noWsl(): WslServersState {
  const runtime = { available: false, version: null, error: nativeT("desktop.wsl.error.windowsOnly") }
  return { ...createWslState().get(), runtime }
}

function refuse(): Promise<never> {
  return Promise.reject(new Error(nativeT("desktop.wsl.error.windowsOnly")))
}
