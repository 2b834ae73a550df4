// All requests of a main window's page to the main process, and all events that it can receive. Both the page's
// `window.api` and the handlers of the main process are derived from these two tables.

import { QUORVEL_EVENTS, QUORVEL_REQUESTS } from "#common/bridge/quorvel.ts"
import { event, request, scoped } from "#common/bridge/row.ts"
import type { WritingMembers } from "#common/bridge/writing.ts"
import { WSL_EVENTS, WSL_REQUESTS, type WslMembers } from "#common/bridge/wsl.ts"
import type { DesktopNativeBundle } from "#common/native/bundle.ts"
import type { DesktopMenuAction } from "#common/native/desktop-menu.ts"
import type { StoreChange, StoreChanged } from "#common/page-store/store-change.ts"

export interface SidecarConnection {
  url: string
  username: string
  password: string
}

export interface UpdaterState {
  status: "idle" | "disabled" | "checking" | "up-to-date" | "downloading" | "ready" | "error"
  automatic: boolean
  available?: string
  version?: string
  notes?: string
  percent?: number
  /** The key of the error message. */
  messageKey?: "desktop.updater.dialog.checkFailed.message" | "desktop.updater.error.download-failed"
}

export interface PickerOptions {
  multiple?: boolean | undefined
  title?: string | undefined
  defaultPath?: string | undefined
  /** Without dots. Only for files. */
  extensions?: readonly string[] | undefined
}

export interface PickedFiles {
  token: string
  files: { path: string; name: string; size: number }[]
}

export interface TitlebarTheme {
  mode: "light" | "dark"
  scheme?: "system" | "light" | "dark" | undefined
}

type DisplayBackend = "wayland" | "auto"

/** Rejects every scoped request after the account has changed. The page must be reloaded. */
export const STORAGE_EXPIRED = "Account storage context expired"

/**
 * A dot groups names: "updater.check" becomes `api.updater.check`. Names that begin with "bridge." are hidden from the
 * page.
 */
export const REQUESTS = {
  "bridge.storageContext": request<() => string>("storage-context"),
  "bridge.updaterSubscribe": request<() => void>("updater-subscribe"),
  "bridge.updaterUnsubscribe": request<() => void>("updater-unsubscribe"),
  /** Scoped, so that a page that is about to be reloaded leaves the links to the next one. */
  "bridge.takeLinks": scoped<() => string[]>("take-deep-links"),

  awaitInitialization: request<() => SidecarConnection>("await-initialization"),
  killSidecar: request<() => void>("kill-sidecar"),
  relaunch: request<() => void>("relaunch"),
  exportDebugLogs: request<() => string>("export-debug-logs"),
  /** Returns true if the page has to tell the user that git is missing, which happens only once. */
  claimGitNotice: request<() => boolean>("claim-git-notice"),
  recordFatalRendererError: request<(error: unknown) => void>("record-fatal-renderer-error"),
  setNativeTranslations: request<(bundle: DesktopNativeBundle) => void>("set-native-translations"),
  "updater.check": request<() => UpdaterState>("updater-check"),
  "updater.install": request<() => void>("updater-install"),

  storeGet: scoped<(store: string, key: string) => string | null>("store-get"),
  storeSet: scoped<(store: string, key: string, value: string) => void>("store-set"),
  /** Merges the changes into the stored text and returns the result, which is also pushed to the other pages. */
  storeChange: scoped<(store: string, key: string, changes: StoreChange) => string>("store-change"),
  storeDelete: scoped<(store: string, key: string) => void>("store-delete"),
  storeClear: scoped<(store: string) => void>("store-clear"),
  storeKeys: scoped<(store: string) => string[]>("store-keys"),
  storeLength: scoped<(store: string) => number>("store-length"),
  draftGet: scoped<(key: string) => string | null>("draft-get"),
  draftSet: scoped<(key: string, text: string) => void>("draft-set"),
  /** Like `storeChange`, for an unsent prompt that several windows show. */
  draftChange: scoped<(key: string, change: StoreChange) => string>("draft-change"),
  draftDelete: scoped<(key: string) => void>("draft-delete"),
  draftBlobPut: scoped<(bytes: ArrayBuffer) => string>("draft-blob-put"),
  draftBlobGet: scoped<(id: string) => ArrayBuffer | null>("draft-blob-get"),

  getDefaultServerUrl: request<() => string | null>("get-default-server-url"),
  setDefaultServerUrl: request<(url: string | null) => void>("set-default-server-url"),
  getDisplayBackend: request<() => DisplayBackend | null>("get-display-backend"),
  setDisplayBackend: request<(backend: DisplayBackend | null) => void>("set-display-backend"),
  isOldLayoutEligible: request<() => boolean>("is-old-layout-eligible"),
  isFirstLaunchOnboardingPending: request<() => boolean>("is-first-launch-onboarding-pending"),
  finishFirstLaunchOnboarding: request<(createDefaultProject: boolean) => string | null>(
    "finish-first-launch-onboarding"
  ),

  openDirectoryPicker: request<(options?: PickerOptions) => string | string[] | null>("open-directory-picker"),
  openFilePicker: request<(options?: PickerOptions) => PickedFiles | null>("open-file-picker"),
  readPickedFile: request<(token: string, path: string) => ArrayBuffer>("read-picked-file"),
  releasePickedFiles: request<(token: string) => void>("release-picked-files"),
  saveFilePicker: request<(options?: PickerOptions) => string | null>("save-file-picker"),
  openExternal: request<(url: string) => void>("open-external"),
  openLocalFile: request<(url: string) => void>("open-local-file"),
  openPath: request<(path: string, application?: string) => void>("open-path"),
  /** Returns false if nothing exists at that path. */
  revealPath: request<(path: string) => boolean>("reveal-path"),
  resolveAppPath: request<(name: string) => string | null>("resolve-app-path"),
  checkAppExists: request<(name: string) => boolean>("check-app-exists"),
  readClipboardImage: request<() => { buffer: ArrayBuffer } | null>("read-clipboard-image"),

  getWindowId: request<() => string>("get-window-id"),
  /** Whether the system draws its window buttons over the page. */
  isWindowFrameless: request<() => boolean>("is-window-frameless"),
  getWindowFocused: request<() => boolean>("get-window-focused"),
  getWindowFullscreen: request<() => boolean>("get-window-fullscreen"),
  showWindow: request<() => void>("show-window"),
  setWindowFocus: request<() => void>("set-window-focus"),
  setBackgroundColor: request<(color: string) => void>("set-background-color"),
  setTitlebar: request<(theme: TitlebarTheme) => void>("set-titlebar"),
  setForceFocus: request<(enabled: boolean) => void>("set-force-focus"),
  /** Reports whether an answer is running that the end of the app would interrupt. */
  setAnswering: request<(isRunning: boolean) => void>("set-answering"),
  /** Reports whether the user is typing in the page. An unfinished word of an input method counts as typing. */
  setTyping: request<(isTyping: boolean) => void>("set-typing"),
  getZoomFactor: request<() => number>("get-zoom-factor"),
  setZoomFactor: request<(factor: number) => void>("set-zoom-factor"),
  getPinchZoomEnabled: request<() => boolean>("get-pinch-zoom-enabled"),
  setPinchZoomEnabled: request<(enabled: boolean) => void>("set-pinch-zoom-enabled"),
  runDesktopMenuAction: request<(action: DesktopMenuAction) => void>("run-desktop-menu-action"),
  openSessionWindow: scoped<(route: string) => void>("open-session-window"),
  consumeSessionRoute: scoped<() => string | undefined>("consume-session-route"),

  ...WSL_REQUESTS,
  ...QUORVEL_REQUESTS
}

export const EVENTS = {
  "bridge.onUpdaterState": event<UpdaterState>("updater-state"),
  "bridge.onLinksWaiting": event<null>("deep-link"),
  onMenuCommand: event<string>("menu-command"),
  onStoreChanged: event<StoreChanged>("store-changed"),
  onZoomFactorChanged: event<number>("zoom-factor-changed"),
  onPinchZoomEnabledChanged: event<boolean>("pinch-zoom-enabled-changed"),
  onWindowFullscreenChanged: event<boolean>("window-fullscreen-changed"),
  ...WSL_EVENTS,
  ...QUORVEL_EVENTS
}

export const ZOOM = { min: 0.4, max: 3, step: 0.2 }

export type RequestName = keyof typeof REQUESTS
export type EventName = keyof typeof EVENTS
export type Arguments<Name extends RequestName> = Parameters<NonNullable<(typeof REQUESTS)[Name]["call"]>>
export type Answer<Name extends RequestName> = ReturnType<NonNullable<(typeof REQUESTS)[Name]["call"]>>
export type EventValue<Name extends EventName> = Required<(typeof EVENTS)[Name]>["value"]

/** The type of `window.api`. Subscribing returns the function that unsubscribes. */
export type DesktopApi = Omit<Grouped<Members>, "bridge"> & {
  /** The path on disk of a file that was dropped or pasted, or an empty text if it has none. */
  getPathForFile: (file: File) => string
  /** Links are kept until a page subscribes, even through a sign-in. */
  onDeepLink: (callback: (links: string[]) => void) => () => void
  updater: { subscribe: (callback: (state: UpdaterState) => void) => Promise<() => void> }
}

export type QuorvelApi = DesktopApi["quorvel"]

type Members = {
  [Name in Exclude<RequestName, keyof WritingMembers>]: (...values: Arguments<Name>) => Promise<Answer<Name>>
} & { [Name in EventName]: (callback: (value: EventValue<Name>) => void) => () => void } & WritingMembers &
  WslMembers

type Grouped<Flat> = {
  [Head in FirstPart<keyof Flat>]: Head extends keyof Flat
    ? Flat[Head]
    : Grouped<{ [Name in keyof Flat as Name extends `${Head}.${infer Rest}` ? Rest : never]: Flat[Name] }>
}
type FirstPart<Name> = Name extends `${infer Head}.${string}` ? Head : Name & string
