import { type Accessor, type Component, untrack } from "solid-js"
import type { DesktopApi, QuorvelApi, UpdaterState } from "#common/bridge.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import type { ConversationInput, ConversationRecorder } from "#renderer/platform/event/session.ts"
import type { OperatingSystem } from "#renderer/platform/os.ts"
import type { DraftStore } from "#renderer/platform/storage/draft-store.ts"
import type { NamedStore } from "#renderer/platform/storage/named-store.ts"

export const { provider: PlatformProvider, use: usePlatform } = createSimpleContext({
  name: "Platform",
  init: (props: { value: Platform }) => untrack(() => props.value)
})

/** The page's view of what it runs in. What a plain browser can't do is absent there. */
export interface Platform extends Partial<DesktopAbilities> {
  platform: "desktop" | "web"
  os: OperatingSystem | undefined
  version: string
  /** Without a name, the default store. */
  storage(name?: string): NamedStore
  draftStore: DraftStore
  fetch: typeof fetch
  /** For the event stream of a server. Absent where `fetch` may hold any number of connections. */
  fetchEvents?(request: Request): Promise<Response>
  openExternal(url: string): void
  /** Shows nothing while the window has the focus. Never rejects. */
  notify(title: string, description?: string, onClick?: () => void): Promise<void>
  restart(): Promise<void>
  /** Loads the page again. */
  reload(): void
  /** The key of the server to start with. */
  getDefaultServer(): Promise<string | null>
  setDefaultServer(key: string | null): Promise<void>
}

/** The members of the bridge that the platform offers under the same name. */
type PassedOn =
  | "quorvel"
  | "fetchCustomProviderModels"
  | "openSessionWindow"
  | "consumeSessionRoute"
  | "revealPath"
  | "openPath"
  | "checkAppExists"
  | "exportDebugLogs"
  | "setForceFocus"
  | "recordFatalRendererError"
  | "getDisplayBackend"
  | "setDisplayBackend"
  | "getPinchZoomEnabled"
  | "setPinchZoomEnabled"
  | "runDesktopMenuAction"
  | "getPathForFile"

export interface DesktopAbilities extends Pick<DesktopApi, PassedOn> {
  windowID: string
  /** The desktop manages the servers, so the settings don't offer to. */
  managedSettings: boolean
  /** The provider of a model gateway: pickers list it first and offer no other to connect. Absent without one. */
  modelPickerProvider: string
  aboutSettings: Component
  /** On Windows only. Its state is at hand in `useWslServers`. */
  wslServers: DesktopApi["wslServers"]
  updater: Pick<DesktopApi["updater"], "check" | "install"> & { installOnQuit: boolean; state: Accessor<UpdaterState> }
  /** Null when cancelled; a list when `multiple`. */
  openDirectoryPickerDialog(options?: { title?: string; multiple?: boolean }): Promise<string | string[] | null>
  /** The picked files can be read until `onFiles` has ended. */
  openAttachmentPickerDialog(
    options: AttachmentPickerOptions,
    onFiles: (files: PickedFile[]) => Promise<unknown>
  ): Promise<void>
  saveFilePickerDialog(options?: { title?: string; defaultPath?: string }): Promise<string | null>
  openLocalFile(url: string): void
  readClipboardImage(): Promise<File | null>
  /** 1 is 100 %. */
  webviewZoom: Accessor<number>
  windowFullscreen: Accessor<boolean>
  /** The page reaches the top of the window, and the system draws the window buttons over it. */
  frameless: boolean
  smartApproval: SmartApproval
  /** The writing, chat and review products can be shown. Absent with local services, as they are the cloud's. */
  webProducts: true
  /** The account's balance and bookings. Absent with local services, which charge nothing. */
  coins: Pick<QuorvelApi, "usage" | "billingHistory">
  /** What a session has cost. Absent without a model gateway. */
  billing: Pick<QuorvelApi, "sessionBilling" | "subscribeAccount">
  /** The price rows of the built-in provider, for the built-in server. */
  modelPrices(): Promise<unknown>
  /** Offers a prompt to a running roundtable. Without an answer, or with false, it is the agent's. */
  submitConversationInput(input: ConversationInput): Promise<boolean> | undefined
  /** Answers the function that removes it. */
  registerConversationRecorder(recorder: ConversationRecorder): () => void
}

export interface SmartApproval {
  /**
   * Replies to the agent server itself, or leaves the request to the user. False when the request was not looked at,
   * as the desktop has smart approval off for its session.
   */
  review(sessionID: string, directory: string, requestID: string): Promise<boolean>
  setMode(sessionID: string, directory: string, enabled: boolean): Promise<unknown>
}

export interface PickedFile {
  name: string
  size: number
  read(): Promise<File>
}

interface AttachmentPickerOptions {
  title?: string
  multiple?: boolean
  defaultPath?: string
  extensions?: string[]
}
