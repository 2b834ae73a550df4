// What the main process and the code in the browser say to each other.

export type Rectangle = { x: number; y: number; width: number; height: number }
export type Language = "en" | "zh" | "zht"

/** A page's place in its window, bottom first. Without bounds it fills the window. */
export type Place = { page: number; bounds?: Rectangle; radius?: number; visible: boolean }
export type Look = { title: string; background: string; scheme: "light" | "dark" | "system"; language: Language }

export type Message = {
  message: string
  detail: string
  buttons: string[]
  defaultId: number
  cancelId: number
  warning?: boolean
  checkbox?: { label: string; checked: boolean }
  input?: string
}
export type MessageAnswer = { response: number; checked: boolean; input: string }

export type MenuRow = {
  label: string
  keys: string
  enabled: boolean
  checked: boolean
  separator: boolean
  rows?: MenuRow[]
}

export type Entry = { name: string; isFolder: boolean }
export type Listing = {
  title: string
  confirm: string
  folder: string
  entries: Entry[]
  wants: "files" | "folders" | "name"
  multiple: boolean
  /** What the name field holds when the dialog opens. */
  name: string
  problem: string
  texts: Record<"cancel" | "up" | "location" | "name" | "newFolder" | "empty", string>
}
export type Step =
  | { kind: "cancel" }
  | { kind: "go"; path: string }
  | { kind: "create"; name: string }
  | { kind: "choose"; names: string[] }

/** What the frame page does for the main process. A `box` is a dialog or notification, named by whoever shows it. */
export type FrameCalls = {
  add(page: number, partition: string, source: { address: string } | { popup: number }): Promise<void>
  /** `holder`: the page that has the keys and is to keep them. */
  remove(page: number, holder: number | undefined): void
  place(places: Place[], holder: number | undefined): void
  /** To every request of the page, in place of those of the last call. */
  addHeaders(page: number, headers: Record<string, string>): void
  zoom(page: number, factor: number): Promise<void>
  reload(page: number): void
  /** `isLost`: another page has the keys, whatever the window's page believes. */
  focus(page: number, isLost?: boolean): void
  /** Takes the keys from whichever page has them. */
  unfocus(): void
  discardPopup(popup: number): void
  permit(request: number, granted: boolean): void
  dress(look: Look): void
  measure(): { width: number; height: number; focused: boolean; dark: boolean }
  message(box: string, message: Message): Promise<MessageAnswer>
  /** Shows a folder in the file dialog, which stays open until it is dismissed, and waits for the user's next step. */
  browse(box: string, listing: Listing): Promise<Step>
  /** The indexes that lead to the chosen row; none when the menu was left. */
  menu(box: string, rows: MenuRow[], at: { x: number; y: number }): Promise<number[]>
  notify(box: string, title: string, options: { body: string; silent: boolean }): Promise<"click" | "close" | "failed">
  dismiss(box: string): void
  /** Contents by media type, in base 64. */
  readClipboard(): Promise<Record<string, string>>
  writeClipboard(contents: Record<string, string>): Promise<void>
}

export type FrameNotices = {
  ready: []
  /** The size, the focus or the system's colour scheme. */
  changed: []
  popup: [page: number, asked: { popup: number; url: string; name: string; disposition: string }]
  permission: [page: number, asked: { request: number; permission: string; url: string }]
  close: [page: number]
}

export type Key = {
  type: "keyDown"
  key: string
  code: string
  isAutoRepeat: boolean
  isComposing: boolean
  shift: boolean
  control: boolean
  alt: boolean
  meta: boolean
}

export type Pointed = {
  x: number
  y: number
  linkURL: string
  linkText: string
  srcURL: string
  altText: string
  mediaType: "none" | "image" | "audio" | "video"
  hasImageContents: boolean
  selectionText: string
  isEditable: boolean
}

/** What every page tells of the user's doings. */
export type PageNotice =
  | { kind: "key"; key: Key }
  | { kind: "input"; type: "keyDown" | "mouseDown" | "mouseWheel" }
  | { kind: "context-menu"; pointed: Pointed }
  | { kind: "zoom"; direction: "in" | "out" }
  | { kind: "language"; tag: string }
  /** The window may have been moved, left or entered. */
  | { kind: "window" }

export type ToMain = { channel: string; args: unknown[]; call?: number } | { failed: unknown }
export type ToPage =
  | { channel: string; args: unknown[] }
  | { call: number; value: unknown }
  | { call: number; error: string }
/** Stands for a large message to the page, which fetches the text. */
export type Letter = { parcel: string; call?: number }
