// The platform of a desktop window. It talks to the main process through the bridge.

import { createSignal, getOwner, onCleanup } from "solid-js"
import type { DesktopApi, UpdaterState } from "#common/bridge.ts"
import { createFileAbilities } from "#renderer/platform/desktop/desktop-files.ts"
import { createBridgeDraftStore, createBridgeStore } from "#renderer/platform/desktop/storage.ts"
import { createZoom } from "#renderer/platform/desktop/zoom.ts"
import { registerConversationRecorder, submitConversationInput } from "#renderer/platform/event/conversation.ts"
import { failed } from "#renderer/platform/failed.ts"
import { showSystemNotification } from "#renderer/platform/notification.ts"
import { detectOS } from "#renderer/platform/os.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { storesByName } from "#renderer/platform/storage/named-store.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { version } from "../../../package.json"

declare global {
  interface Window {
    /** Undefined in a plain browser. */
    api?: DesktopApi
  }
}

/** Also lets keys and pinches zoom the page until the reactive owner is disposed. */
export function createPlatform(api: DesktopApi, windowState: { id: string; frameless: boolean }): Platform {
  const life = new AbortController()
  if (getOwner()) onCleanup(() => life.abort())
  const zoom = createZoom(api, life.signal)

  const platform: Platform = {
    platform: "desktop",
    os: detectOS(),
    version,
    frameless: windowState.frameless,
    managedSettings: true,
    windowID: windowState.id,
    storage: storesByName((name) => createBridgeStore(api, name)),
    draftStore: createBridgeDraftStore(api),
    ...createFileAbilities(api),
    quorvel: api.quorvel,
    smartApproval: api.quorvel.approval,
    submitConversationInput,
    registerConversationRecorder,

    fetch: (input, init) => fetch(input, init),
    fetchCustomProviderModels: api.fetchCustomProviderModels,
    getDefaultServer: async () => (await api.getDefaultServerUrl().catch(failed("read the default server"))) || null,
    setDefaultServer: api.setDefaultServerUrl,
    openExternal: (url) => void api.openExternal(url).catch(failed("open the link")),
    openSessionWindow: api.openSessionWindow,
    consumeSessionRoute: api.consumeSessionRoute,
    updater: {
      installOnQuit: true,
      state: followUpdater(api, life.signal),
      check: api.updater.check,
      install: api.updater.install
    },
    ...(detectOS() === "windows" && { wslServers: api.wslServers }),
    exportDebugLogs: api.exportDebugLogs,
    recordFatalRendererError: api.recordFatalRendererError,

    async notify(title, description, onClick) {
      const focused = await api.getWindowFocused().catch(failed("ask for the window's focus"))
      if (focused ?? document.hasFocus()) return
      showSystemNotification(title, description, async () => {
        await api
          .showWindow()
          .then(() => api.setWindowFocus())
          .catch(failed("bring the window forward"))
        onClick?.()
      })
    },
    reload: () => location.reload(),
    async restart() {
      await flushPersisted(platform)
      await api.killSidecar().catch(failed("stop the agent server"))
      await api.relaunch()
    },

    setForceFocus: api.setForceFocus,
    getDisplayBackend: () => api.getDisplayBackend().catch(failed("read the display backend")),
    setDisplayBackend: api.setDisplayBackend,
    windowFullscreen: followFullscreen(api, life.signal),
    webviewZoom: zoom.factor,
    getPinchZoomEnabled: api.getPinchZoomEnabled,
    setPinchZoomEnabled: (enabled) => api.setPinchZoomEnabled(enabled).then(() => zoom.followPinch(enabled)),
    runDesktopMenuAction: (action) =>
      action === "view.resetZoom" || action === "view.zoomIn" || action === "view.zoomOut"
        ? zoom.steps[action]()
        : api.runDesktopMenuAction(action)
  }
  return platform
}

function followUpdater(api: DesktopApi, signal: AbortSignal) {
  const [state, setState] = createSignal<UpdaterState>({ status: "disabled", automatic: false })
  api.updater
    .subscribe(setState)
    .then((stop) => (signal.aborted ? stop() : signal.addEventListener("abort", stop)), failed("follow the updater"))
  return state
}

function followFullscreen(api: DesktopApi, signal: AbortSignal) {
  const [fullscreen, setFullscreen] = createSignal(false)
  signal.addEventListener("abort", api.onWindowFullscreenChanged(setFullscreen))
  api.getWindowFullscreen().then(setFullscreen, failed("ask whether the window fills the screen"))
  return fullscreen
}
