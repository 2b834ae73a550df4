/** Whose data something is. */
export interface AccountScope {
  userID: string
  backend: string
}

/** The signed-in account as pages see it. */
export interface DesktopAccount extends AccountScope {
  /** What the user signed in with: her e-mail address, else her phone number, else her id. */
  account: string
  /** Empty until her profile has been read. */
  name: string
}

export interface DesktopInfo {
  environment: "production" | "test"
  /** The address of each web product. */
  urls: Record<"chat" | "lambrek" | "orrinford", string>
  account: DesktopAccount | null
  release: { version: string }
}

export interface DesktopServices {
  /** Local services stand in for the cloud: signing in opens no window, and there are no coins. */
  local: boolean
  /** A model gateway is set, and with it the provider "quorvel", prices and the bills of sessions. */
  gateway: boolean
}

export type EntryStage = "welcome" | "login" | "workbench"
