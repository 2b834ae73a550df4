// The platform of a desktop window. It talks to the main process through the bridge.

import { createSignal, getOwner, onCleanup } from "solid-js"
import type { DesktopApi, UpdaterState } from "#common/bridge/bridge.ts"
import { extensionsWhere } from "#common/file-name/file-type.ts"
import { mediaTypes } from "#common/file-name/media-type.ts"
import { DRAFT_STORAGE } from "#common/page-store/store-name.ts"
import { reportTyping } from "#renderer/platform/desktop/typing.ts"
import { createZoom } from "#renderer/platform/desktop/zoom.ts"
import { registerConversationRecorder, submitConversationInput } from "#renderer/platform/event/conversation.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { showSystemNotification } from "#renderer/platform/notification.ts"
import { detectOS } from "#renderer/platform/os.ts"
import {
  BRIDGE_MEMBERS,
  type BridgeMembers,
  type DesktopAbilities,
  type Platform
} from "#renderer/platform/platform.ts"
import { createDraftStore } from "#renderer/platform/storage/draft-store.ts"
import { memoizeStores, type NamedStore } from "#renderer/platform/storage/named-store.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { version } from "../../../package.json"

declare global {
  interface Window {
    /** Undefined in a plain browser. */
    api?: DesktopApi
  }
}

/** Also lets keys and pinches zoom the page, and reports typing, until the reactive owner is disposed. */
export function createPlatform(api: DesktopApi, windowState: { id: string; frameless: boolean }): Platform {
  // One signal ends all that the platform started: window listeners, bridge subscriptions and the
  // zoom.
  const lifetime = new AbortController()
  // Without an owner nothing aborts the signal, and the listeners stay as long as the page.
  if (getOwner()) onCleanup(() => lifetime.abort())
  const zoom = createZoom(api, lifetime.signal)
  reportTyping(api, lifetime.signal)

  // The bridge's members are spread first, so an entry written below wins over one of the same
  // name.
  const platform: Platform = {
    ...bridgeMembers(api),
    platform: "desktop",
    os: detectOS(),
    version,
    frameless: windowState.frameless,
    managedSettings: true,
    windowID: windowState.id,
    storage: memoizeStores((name) => createBridgeStore(api, name)),
    draftStore: createBridgeDraftStore(api),
    ...createFileAbilities(api),
    smartApproval: api.quorvel.approval,
    submitConversationInput,
    registerConversationRecorder,

    // Wrapped because the browser's `fetch` throws if it is called as a method of another object.
    fetch: (input, init) => fetch(input, init),
    // A failed read and an empty address both count as no default server, hence `||` and not `??`.
    getDefaultServer: async () =>
      (await api.getDefaultServerUrl().catch(logFailure("read the default server"))) || null,
    setDefaultServer: api.setDefaultServerUrl,
    openExternal: (url) => void api.openExternal(url).catch(logFailure("open the link")),
    updater: {
      installOnQuit: true,
      state: followUpdater(api, lifetime.signal),
      check: api.updater.check,
      install: api.updater.install
    },
    ...(detectOS() === "windows" && { wslServers: api.wslServers }),

    // Stays silent while the window has the focus. If the main process can't tell, the document's
    // own focus decides.
    async notify(title, description, onClick) {
      const focused = await api.getWindowFocused().catch(logFailure("ask for the window's focus"))
      if (focused ?? document.hasFocus()) return
      // The window is shown before it is focused. The `catch` stands before `onClick`, so the
      // click takes effect even if the window can't be brought forward.
      showSystemNotification(title, description, async () => {
        await api
          .showWindow()
          .then(() => api.setWindowFocus())
          .catch(logFailure("bring the window forward"))
        onClick?.()
      })
    },
    reload: () => location.reload(),
    // Unsaved state is written first, because the relaunch ends this page. A server that can't be
    // stopped doesn't prevent the relaunch, but a failure of the relaunch itself reaches the
    // caller.
    async restart() {
      await flushPersisted(platform)
      await api.killSidecar().catch(logFailure("stop the agent server"))
      await api.relaunch()
    },

    getDisplayBackend: () => api.getDisplayBackend().catch(logFailure("read the display backend")),
    windowFullscreen: followFullscreen(api, lifetime.signal),
    webviewZoom: zoom.factor,
    // Pinches are listened to only once the main process has accepted the setting. If it refuses,
    // the listener stays as it was and the caller gets the error.
    setPinchZoomEnabled: (enabled) => api.setPinchZoomEnabled(enabled).then(() => zoom.setPinchEnabled(enabled)),
    // Zoom actions stay in the page, where `createZoom` knows the factor last requested. They
    // share these steps with the keys, so mixed use adds up.
    runDesktopMenuAction: (action) =>
      action === "view.resetZoom" || action === "view.zoomIn" || action === "view.zoomOut"
        ? zoom.steps[action]()
        : api.runDesktopMenuAction(action)
  }
  return platform
}

/**
 * Copies just the listed members. `Object.fromEntries` loses their separate types, which the cast
 * restores.
 */
const bridgeMembers = (api: DesktopApi) =>
  Object.fromEntries(BRIDGE_MEMBERS.map((name) => [name, api[name]])) as BridgeMembers

function followUpdater(api: DesktopApi, signal: AbortSignal) {
  // Shown until the updater reports its first state, and for good if the subscription fails.
  const [state, setState] = createSignal<UpdaterState>({ status: "disabled", automatic: false })
  api.updater
    .subscribe(setState)
    .then(
      (stop) => (signal.aborted ? stop() : signal.addEventListener("abort", stop)),
      logFailure("follow the updater")
    )
  return state
}

/**
 * The subscription tells only changes, so the state at the start is asked for separately. Until
 * the answer comes, the window counts as not filling the screen.
 */
function followFullscreen(api: DesktopApi, signal: AbortSignal) {
  const [fullscreen, setFullscreen] = createSignal(false)
  signal.addEventListener("abort", api.onWindowFullscreenChanged(setFullscreen))
  api.getWindowFullscreen().then(setFullscreen, logFailure("ask whether the window fills the screen"))
  return fullscreen
}

/**
 * A file type is accepted if it has a reader, or its kind is listed here, or its preview is listed
 * below. One of the three is enough.
 */
const TEXT_KINDS = ["Tex", "Bibliography", "BibtexStyle", "Text", "Code"]
const TEXT_PREVIEWS = ["json", "spreadsheet"]

/** What a model takes itself, documents whose text can be read, and other texts. */
const ATTACHMENT_EXTENSIONS = [
  ...mediaTypes.keys(),
  ...extensionsWhere(
    ({ kind, reader, preview = "" }) =>
      reader !== undefined || TEXT_KINDS.includes(kind) || TEXT_PREVIEWS.includes(preview)
  )
]

/** Picks, opens and pastes files of this computer. */
function createFileAbilities(api: DesktopApi) {
  // A `File` built from bytes doesn't know where it came from, so `read` notes its path here for
  // `getPathForFile`.
  const pickedPaths = new WeakMap<File, string>()

  return {
    // The default object allows a call without options.
    openDirectoryPickerDialog: ({ multiple = false, title, defaultPath } = {}) =>
      api.openDirectoryPicker({ multiple, title, defaultPath }),

    // Hands `onFiles` descriptions with a `read` method. The bytes are fetched only when that is
    // called, so a caller can reject a file by name or size without loading it.
    async openAttachmentPickerDialog({ multiple = false, title, defaultPath, extensions }, onFiles) {
      const filter = extensions ?? ATTACHMENT_EXTENSIONS
      const picked = await api.openFilePicker({ multiple, title, defaultPath, extensions: filter })
      if (!picked) return
      const readable = picked.files.map(({ path, name, size }) => ({
        name,
        size,
        async read() {
          const file = new File([await api.readPickedFile(picked.token, path)], name)
          pickedPaths.set(file, path)
          return file
        }
      }))
      try {
        // Awaited so that the token stays valid while the callback reads. An error from the
        // callback still reaches the caller, after the release.
        await onFiles(readable)
      } finally {
        await api.releasePickedFiles(picked.token).catch(logFailure("release the picked files"))
      }
    },

    getPathForFile: (file) => pickedPaths.get(file) ?? api.getPathForFile(file),
    saveFilePickerDialog: (options) => api.saveFilePicker({ title: options?.title, defaultPath: options?.defaultPath }),
    openLocalFile: (url) => void api.openLocalFile(url).catch(logFailure("open the file")),

    async openPath(path, application) {
      // On Windows the application's name is first resolved to a program. If that fails, the path
      // is opened without one, as "editor" is in the test.
      if (!application || detectOS() !== "windows") return api.openPath(path, application)
      const program = await api.resolveAppPath(application).catch(logFailure(`find ${application}`))
      return api.openPath(path, program ?? undefined)
    },

    async readClipboardImage() {
      const image = await api.readClipboardImage().catch(logFailure("read the clipboard"))
      return image ? new File([image.buffer], `pasted-image-${Date.now()}.png`, { type: "image/png" }) : null
    }
  } satisfies Partial<DesktopAbilities>
}

/** The page's access to a store of the main process. */
const createBridgeStore = (api: DesktopApi, name: string): NamedStore => ({
  getItem: (key) => api.storeGet(name, key),
  setItem: (key, text) => api.storeSet(name, key, text),
  changeItem: (key, change) => api.storeChange(name, key, change),
  removeItem: (key) => api.storeDelete(name, key),
  clear: () => api.storeClear(name),
  subscribe: subscribeTo(api, name)
})

const createBridgeDraftStore = (api: DesktopApi) =>
  createDraftStore({
    get: api.draftGet,
    set: api.draftSet,
    change: api.draftChange,
    subscribe: subscribeTo(api, DRAFT_STORAGE),
    remove: api.draftDelete,
    // Blobs cross the bridge as plain bytes, so their media type isn't passed on.
    putBlob: async (blob) => api.draftBlobPut(await blob.arrayBuffer()),
    // A missing entry is returned as it came, not as an empty blob.
    getBlob: (id) => api.draftBlobGet(id).then((bytes) => bytes && new Blob([bytes]))
  })

/**
 * The bridge reports the changes of all stores to each subscriber, so both store and key are
 * compared here. Returns what `onStoreChanged` returns.
 */
const subscribeTo = (api: DesktopApi, store: string) => (key: string, listener: (text: string | null) => void) =>
  api.onStoreChanged((change) => change.store === store && change.key === key && listener(change.value))
