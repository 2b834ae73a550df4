/** The account that some data belongs to. */
export interface AccountScope {
  userID: string
  backend: string
}

/** The signed-in account as pages see it. */
export interface DesktopAccount extends AccountScope {
  /** The e-mail address of the user, or else the phone number, or else the id. */
  account: string
  /** Empty until the profile was loaded. */
  name: string
}

export interface DesktopInfo {
  environment: "production" | "test"
  /** The address of each web product. */
  urls: Record<"chat" | "lambrek" | "orrinford", string>
  account: DesktopAccount | null
  /** Whether the last sign-in has ended without the user's doing. */
  signInLost?: boolean
  release: { version: string }
}

export interface DesktopServices {
  /** Local services replace the cloud: signing in opens no window, and there are no coins. */
  local: boolean
  /** A model gateway is configured. It adds the provider "quorvel", prices, and the bills of sessions. */
  gateway: boolean
}

export type EntryStage = "welcome" | "login" | "workbench"
