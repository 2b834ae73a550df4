// The signed-in account, and the progress of signing in.

import type { DesktopAccount, DesktopInfo } from "#common/bridge/account.ts"
import type { ShownConversation } from "#renderer/platform/event/session.ts"
import { sessionPanelKey } from "#renderer/workbench/scope-key.ts"

export interface AccountState extends Partial<Pick<DesktopInfo, "urls" | "release" | "signInLost">> {
  environment: DesktopInfo["environment"]
  account: DesktopAccount | null
  /** Whether it is known if somebody is signed in. */
  ready: boolean
  /** Whether a sign-in or sign-out is running. */
  busy: boolean
  /** Whether the last sign-in, sign-out or request for the account has failed. */
  error: boolean
  /** Whether the sign-in screen is shown. */
  login: boolean
  menuOpen: boolean
}

/** In a plain browser there are no accounts. */
export const initialAccount = (isDesktop: boolean): AccountState => ({
  environment: "test",
  account: null,
  ready: !isDesktop,
  busy: false,
  error: false,
  login: isDesktop,
  menuOpen: false
})

/** Changes whenever another account's data is shown. Empty while signed out. */
export const accountKey = ({ environment, account }: AccountState) =>
  account ? JSON.stringify([environment, account.backend, account.userID]) : ""

export const conversationScope = (
  { environment, account }: AccountState,
  { id, directory = "", draftID }: Partial<ShownConversation>
) => sessionPanelKey(environment, account?.userID ?? "", directory, id, draftID)
