/*
 * Answers the bridge's WSL requests in one of two ways. The first set passes them to a controller,
 * after checking at run time that distribution names and server ids are text. The second serves
 * systems other than Windows: a window that subscribes gets one fixed state, and requests that
 * would run something are rejected. Both sets share a type with the keys of WSL_REQUESTS, so they
 * must change together.
 */
import type { WSL_REQUESTS, WslServersState } from "#common/bridge/wsl.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { createWindowSubscriptions } from "#desktop/shell/bridge/subscriptions.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import type { WslServersController } from "#desktop/shell/wsl/controller.ts"
import { createWslState } from "#desktop/shell/wsl/state.ts"

type WslHandlers = Pick<Handlers, keyof typeof WSL_REQUESTS>

export function wslHandlers(wsl: WslServersController): WslHandlers {
  // The callback returns the result of wsl.subscribe. A body in braces without a return would lose
  // it.
  const subscriptions = createWindowSubscriptions((window) =>
    wsl.subscribe((event) => pushEvent(window, "bridge.onWslEvent", event))
  )
  // Methods listed without a wrapper are detached from the controller, so they must work without
  // their receiver.
  return {
    "bridge.wslSubscribe": subscriptions.start,
    "bridge.wslUnsubscribe": subscriptions.end,
    "wslServers.getState": wsl.getState,
    "wslServers.probeRuntime": wsl.probeRuntime,
    "wslServers.refreshDistros": wsl.refreshDistros,
    "wslServers.installWsl": wsl.installWsl,
    "wslServers.installDistro": (_, distro) => wsl.installDistro(requireText("distro", distro)),
    "wslServers.probeAddable": (_, distros) => wsl.probeAddable(requireTexts("distro", distros)),
    "wslServers.installKestrune": (_, distro) => wsl.installKestrune(requireText("distro", distro)),
    "wslServers.openTerminal": (_, distro) => wsl.openTerminal(requireText("distro", distro)),
    "wslServers.addServer": (_, distro) => wsl.addServer(requireText("distro", distro)),
    "wslServers.removeServer": (_, id) => wsl.removeServer(requireText("server id", id)),
    "wslServers.startServer": (_, id) => wsl.startServer(requireText("server id", id))
  }
}

function requireText(name: string, value: unknown) {
  if (typeof value === "string") return value
  throw new Error(`Invalid ${name}`)
}

/**
 * One wrong entry refuses the whole list: ["Ubuntu", 5] throws "Invalid distro" before the
 * controller is called. An empty list passes.
 */
function requireTexts(name: string, values: unknown) {
  if (Array.isArray(values)) return values.map((value) => requireText(name, value))
  throw new Error(`Invalid ${name}`)
}

/** The handlers for systems other than Windows. */
export const unavailableWslHandlers: WslHandlers = {
  "bridge.wslSubscribe": ({ window }) =>
    pushEvent(window, "bridge.onWslEvent", { type: "state", state: unavailableState() }),
  "bridge.wslUnsubscribe": () => undefined,
  "wslServers.getState": unavailableState,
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

/**
 * Adds a runtime to a fresh state without servers. The text is looked up at each call, not when
 * the module loads.
 */
function unavailableState(): WslServersState {
  const runtime = { available: false, version: null, error: nativeT("desktop.wsl.error.windowsOnly") }
  return { ...createWslState().get(), runtime }
}

function refuse(): Promise<never> {
  return Promise.reject(new Error(nativeT("desktop.wsl.error.windowsOnly")))
}
