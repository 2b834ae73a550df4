// Who is signed in, and how far the sign-in has come.

import type { DesktopAccount, DesktopInfo } from "#common/bridge/account.ts"
import type { ShownConversation } from "#renderer/platform/event/session.ts"
import { sessionPanelKey } from "#renderer/workbench/scope/key.ts"

export interface AccountState extends Partial<Pick<DesktopInfo, "urls" | "release">> {
  environment: DesktopInfo["environment"]
  account: DesktopAccount | null
  /** It is known whether somebody is signed in. */
  ready: boolean
  /** A sign-in or sign-out is running. */
  busy: boolean
  /** The last sign-in, sign-out or question for the account failed. */
  error: boolean
  /** The sign-in screen is shown. */
  login: boolean
  menuOpen: boolean
}

/** A plain browser has no accounts. */
export const initialAccount = (isDesktop: boolean): AccountState => ({
  environment: "test",
  account: null,
  ready: !isDesktop,
  busy: false,
  error: false,
  login: isDesktop,
  menuOpen: false
})

/** Changes exactly when the data on screen become somebody else's. Empty while signed out. */
export const accountKey = ({ environment, account }: AccountState) =>
  account ? JSON.stringify([environment, account.backend, account.userID]) : ""

export const conversationScope = (
  { environment, account }: AccountState,
  { id, directory = "", draftID }: Partial<ShownConversation>
) => sessionPanelKey(environment, account?.userID ?? "", directory, id, draftID)
