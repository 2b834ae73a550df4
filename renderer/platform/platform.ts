import { type Accessor, type Component, untrack } from "solid-js"
import type { DesktopApi, QuorvelApi, UpdaterState } from "#common/bridge/bridge.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import type { ConversationInput, ConversationRecorder } from "#renderer/platform/event/session.ts"
import type { OperatingSystem } from "#renderer/platform/os.ts"
import type { DraftStore } from "#renderer/platform/storage/draft-store.ts"
import type { NamedStore } from "#renderer/platform/storage/named-store.ts"

export const { provider: PlatformProvider, use: usePlatform } = createSimpleContext({
  name: "Platform",
  init: (props: { value: Platform }) => untrack(() => props.value)
})

/** What the page's environment offers. Abilities that a plain browser lacks are undefined there. */
export interface Platform extends Partial<DesktopAbilities> {
  platform: "desktop" | "web"
  os: OperatingSystem | undefined
  version: string
  /** Returns the default store if no name is given. */
  storage(name?: string): NamedStore
  draftStore: DraftStore
  fetch: typeof fetch
  /** Fetches a server's event stream. Undefined if `fetch` can keep any number of connections open. */
  fetchEvents?(request: Request): Promise<Response>
  openExternal(url: string): void
  /** Shows nothing while the window has the focus. Never rejects. */
  notify(title: string, description?: string, onClick?: () => void): Promise<void>
  restart(): Promise<void>
  reload(): void
  /** The key of the server to start with. */
  getDefaultServer(): Promise<string | null>
  setDefaultServer(key: string | null): Promise<void>
}

/** The members of the bridge that the platform offers under the same names. */
export const BRIDGE_MEMBERS = [
  "quorvel",
  "openSessionWindow",
  "consumeSessionRoute",
  "revealPath",
  "openPath",
  "checkAppExists",
  "exportDebugLogs",
  "claimGitNotice",
  "setAnswering",
  "setForceFocus",
  "recordFatalRendererError",
  "getDisplayBackend",
  "setDisplayBackend",
  "getPinchZoomEnabled",
  "setPinchZoomEnabled",
  "runDesktopMenuAction",
  "getPathForFile"
] as const

export type BridgeMembers = Pick<DesktopApi, (typeof BRIDGE_MEMBERS)[number]>

export interface DesktopAbilities extends BridgeMembers {
  windowID: string
  /** The desktop manages the servers, so the settings don't offer to add or remove any. */
  managedSettings: boolean
  /** The provider of a model gateway. Model pickers list it first, and offer to connect no other. */
  modelPickerProvider: string
  aboutSettings: Component
  /** Only on Windows. `useWslServers` has the current state. */
  wslServers: DesktopApi["wslServers"]
  updater: Pick<DesktopApi["updater"], "check" | "install"> & { installOnQuit: boolean; state: Accessor<UpdaterState> }
  /** Resolves to null if cancelled, and to a list if `multiple` is set. */
  openDirectoryPickerDialog(options?: {
    title?: string
    multiple?: boolean
    defaultPath?: string | undefined
  }): Promise<string | string[] | null>
  /** The picked files can be read until the promise of `onFiles` has settled. */
  openAttachmentPickerDialog(
    options: AttachmentPickerOptions,
    onFiles: (files: PickedFile[]) => Promise<unknown>
  ): Promise<void>
  saveFilePickerDialog(options?: { title?: string; defaultPath?: string }): Promise<string | null>
  openLocalFile(url: string): void
  readClipboardImage(): Promise<File | null>
  /** 1 means 100 %. */
  webviewZoom: Accessor<number>
  windowFullscreen: Accessor<boolean>
  /** The page extends to the top of the window, and the system draws the window buttons over it. */
  frameless: boolean
  smartApproval: SmartApproval
  /** The writing, chat and review products are available. Undefined with local services, without a cloud. */
  webProducts: true
  /** The account's balance and bookings. Undefined with local services, which charge nothing. */
  coins: Pick<QuorvelApi, "usage" | "billingHistory">
  /** The cost of a session. Undefined without a model gateway. */
  billing: Pick<QuorvelApi, "sessionBilling" | "subscribeAccount">
  /** The prices of the built-in provider's models, for the built-in server. */
  modelPrices(): Promise<unknown>
  /** Offers a prompt to a running roundtable. If this returns undefined or false, the agent gets the prompt. */
  submitConversationInput(input: ConversationInput): Promise<boolean> | undefined
  /** Returns a function that removes the recorder. */
  registerConversationRecorder(recorder: ConversationRecorder): () => void
}

export interface SmartApproval {
  /**
   * Replies to the agent server directly, or leaves the request to the user. Resolves to false if it has ignored the
   * request, because smart approval is off for the session.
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
