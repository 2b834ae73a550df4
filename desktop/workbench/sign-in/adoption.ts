// Makes a session the desktop's: saved for the cloud client, with its account's storage and agent server open.

import type { AccountScope, DesktopAccount } from "#common/bridge/account.ts"
import { write } from "#desktop/shell/log/log.ts"
import type { SignInService } from "#desktop/workbench/sign-in/service.ts"
import { sessionAccount, type SharedSession } from "#desktop/workbench/sign-in/session.ts"

export type AccountAdoption = ReturnType<typeof createAccountAdoption>

/** The shell's side of an account. Null is the signed-out one. */
export interface AccountSwitch {
  /** Whether the storage and the agent server are this account's now. */
  isOpen(identity: AccountScope | null): boolean
  /** Stops the agent server, swaps the storage, runs `apply` and starts the server again. */
  changeAccount(identity: AccountScope | null, apply: () => Promise<void>): Promise<void>
}

interface AdoptionInput {
  accounts: AccountSwitch
  /** The saved session, which the cloud client and the agent's plugin read. */
  client: {
    backend: string
    adopt(session: { account: string; userID: string; access: string; refresh: string }): Promise<unknown>
    logout(): Promise<unknown>
  }
  profileName: SignInService["profileName"]
  /** The account or its name has changed. */
  broadcast: (account: DesktopAccount | null) => void
}

/** A switch loads the pages again, and they ask who is signed in: without a pause, one that fails would never end. */
const SWITCH_RETRY_MS = 60_000

export function createAccountAdoption({ accounts, client, profileName, broadcast }: AdoptionInput) {
  let current: DesktopAccount | null = null
  let generation = 0
  let failedSwitch: { userID: string | undefined; error: unknown; retryAt: number } | undefined
  /** The profile is read once for each access token. */
  let profileToken: string | undefined

  async function adopt(session: SharedSession) {
    const { userID, account } = sessionAccount(session)
    const identity = { userID, backend: client.backend }
    const tokens = { access: session.access_token, refresh: session.refresh_token }
    await open(identity, async () => void (await client.adopt({ account, userID, ...tokens })))
    const adopted = { ...identity, account, name: current?.name ?? "" }
    announce(adopted)
    if (profileToken !== tokens.access) void readName(userID, tokens.access)
    return adopted
  }

  async function signedOut() {
    await open(null, async () => void (await client.logout()))
    announce(null)
    return null
  }

  async function open(identity: AccountScope | null, apply: () => Promise<void>) {
    if (accounts.isOpen(identity)) return apply()
    const userID = identity?.userID
    if (failedSwitch && failedSwitch.userID === userID && Date.now() < failedSwitch.retryAt) throw failedSwitch.error

    // However far the switch gets, nothing runs as the earlier account until a sync has confirmed it again.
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

  function announce(next: DesktopAccount | null) {
    const isNews = JSON.stringify(next) !== JSON.stringify(current)
    current = next
    if (isNews) broadcast(next)
  }

  async function readName(userID: string, accessToken: string) {
    profileToken = accessToken
    try {
      const name = await profileName(userID, accessToken)
      if (current?.userID === userID && name !== undefined) announce({ ...current, name })
    } catch (error) {
      profileToken = undefined
      write("auth", "failed to read the profile", { error }, "warn")
    }
  }

  return {
    adopt,
    signedOut,
    current: () => current,
    /** Grows with every switch, also when the same user comes back. */
    generation: () => generation,
    /** What the user asks for herself is tried at once. */
    forgetFailure: () => void (failedSwitch = undefined)
  }
}
