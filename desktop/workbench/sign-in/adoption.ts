// Switches the desktop to the account of a session: saves the session, and opens the account's storage and agent
// server.

import type { AccountScope, DesktopAccount } from "#common/bridge/account.ts"
import { write } from "#desktop/shell/log/log.ts"
import type { SignInService } from "#desktop/workbench/sign-in/service.ts"
import { sessionAccount, type SharedSession } from "#desktop/workbench/sign-in/session.ts"

export type AccountAdoption = ReturnType<typeof createAccountAdoption>

/** The storage and agent server of an account. Null stands for being signed out. */
export interface AccountSwitch {
  /** Whether the open storage and agent server belong to this account. */
  isOpen(identity: AccountScope | null): boolean
  /** Stops the agent server, switches the storage, runs `apply`, and starts the server again. */
  changeAccount(identity: AccountScope | null, apply: () => Promise<void>): Promise<void>
}

interface AdoptionInput {
  accounts: AccountSwitch
  /** Saves the session for the cloud client and the agent's plugin. */
  client: {
    backend: string
    adopt(session: { account: string; userID: string; access: string; refresh: string }): Promise<unknown>
    logout(): Promise<unknown>
  }
  profileName: SignInService["profileName"]
  /** Called when the account or its name has changed. */
  broadcast: (account: DesktopAccount | null) => void
}

/** Prevents an endless loop: a failed switch reloads the pages, which ask for the account and so retry the switch. */
const SWITCH_RETRY_MS = 60_000

export function createAccountAdoption({ accounts, client, profileName, broadcast }: AdoptionInput) {
  let current: DesktopAccount | null = null
  let generation = 0
  let failedSwitch: { userID: string | undefined; error: unknown; retryAt: number } | undefined
  /** The access token for which the profile was read. */
  let profileToken: string | undefined
  let wasLost = false

  async function adopt(session: SharedSession) {
    const { userID, account } = sessionAccount(session)
    const identity = { userID, backend: client.backend }
    const tokens = { access: session.access_token, refresh: session.refresh_token }
    await openAccount(identity, async () => void (await client.adopt({ account, userID, ...tokens })))
    wasLost = false
    const adopted = { ...identity, account, name: current?.name ?? "" }
    setCurrent(adopted)
    if (profileToken !== tokens.access) void updateName(userID, tokens.access)
    return adopted
  }

  async function signedOut({ byUser = false } = {}) {
    // Later checks find no account, and must not change the reason.
    if (byUser || !accounts.isOpen(null)) wasLost = !byUser
    await openAccount(null, async () => void (await client.logout()))
    setCurrent(null)
    return null
  }

  async function openAccount(identity: AccountScope | null, apply: () => Promise<void>) {
    if (accounts.isOpen(identity)) return apply()
    const userID = identity?.userID
    if (failedSwitch && failedSwitch.userID === userID && Date.now() < failedSwitch.retryAt) throw failedSwitch.error

    // Even if the switch fails, the last account is not used again before a sync has confirmed it.
    const previous = current
    current = null
    generation++
    failedSwitch = profileToken = undefined
    try {
      await accounts.changeAccount(identity, apply)
    } catch (error) {
      failedSwitch = { userID, error, retryAt: Date.now() + SWITCH_RETRY_MS }
      throw error
    }
    if (previous && !identity) broadcast(null)
  }

  function setCurrent(next: DesktopAccount | null) {
    const hasChanged = JSON.stringify(next) !== JSON.stringify(current)
    current = next
    if (hasChanged) broadcast(next)
  }

  async function updateName(userID: string, accessToken: string) {
    profileToken = accessToken
    try {
      const name = await profileName(userID, accessToken)
      if (current?.userID === userID && name !== undefined) setCurrent({ ...current, name })
    } catch (error) {
      profileToken = undefined
      write("auth", "failed to read the profile", { error }, "warn")
    }
  }

  return {
    adopt,
    signedOut,
    current: () => current,
    /** Whether the last account was signed out, but not by the user. */
    wasLost: () => wasLost,
    /** Increases with each switch, even if the same user signs in again. */
    generation: () => generation,
    /** Allows an immediate retry when the user signs in or out. */
    forgetFailure: () => void (failedSwitch = undefined)
  }
}
