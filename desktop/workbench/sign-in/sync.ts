// Synchronizes the desktop's account with the session in the cookies, and refreshes the session before it expires.

import { AsyncLocalStorage } from "node:async_hooks"
import type { DesktopAccount } from "#common/bridge/account.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import type { AccountAdoption } from "#desktop/workbench/sign-in/adoption.ts"
import type { SharedCookies } from "#desktop/workbench/sign-in/cookies.ts"
import { withRefreshLock } from "#desktop/workbench/sign-in/lease.ts"
import type { SignInService } from "#desktop/workbench/sign-in/service.ts"
import { expiryOf, type SharedSession } from "#desktop/workbench/sign-in/session.ts"

export type SignInSync = ReturnType<typeof createSignInSync>

interface SyncInput {
  cookies: SharedCookies
  adoption: Pick<AccountAdoption, "adopt" | "signedOut">
  refresh: SignInService["refresh"]
  /** The cookies are not read before this has settled. Must not reject. */
  cookiesRestored?: Promise<unknown> | undefined
}

type SessionTest = (session: SharedSession) => boolean

const REFRESH_MARGIN_SECONDS = 600
const REFUSAL_INTERVAL_MS = 60_000
const CHECK_INTERVAL_MS = 60_000
/** A session consists of several cookies, each of which triggers an event. */
const COOKIE_DEBOUNCE_MS = 500

export function createSignInSync({ cookies, adoption, refresh, cookiesRestored }: SyncInput) {
  const runContext = new AsyncLocalStorage<{ isOver: boolean }>()
  let pending: Promise<DesktopAccount | null> | undefined
  /** Set during a sign-out. A sync that is running then drops its result. */
  let signingOut: Promise<unknown> | undefined
  /** A refreshed session that couldn't be written to the cookies yet. It replaces sessions with one of these tokens. */
  let unwritten: { session: SharedSession; replaces: string[] } | undefined
  let lastAdopted: SharedSession | undefined
  let refreshedAt = 0

  /** Returns the signed-in account, or rejects if it can't be confirmed. Concurrent callers share one run. */
  const ensure = () => run(isExpiring)

  async function run(needsRefresh: SessionTest): Promise<DesktopAccount | null> {
    throwIfWithinRun()
    if (signingOut) return signingOut.then(ensure)
    return (pending ??= runMarked(() => synchronize(needsRefresh)).finally(() => (pending = undefined)))
  }

  function throwIfWithinRun() {
    if (runContext.getStore()?.isOver === false) throw new Error("The sign-in sync would wait for itself")
  }

  async function synchronize(needsRefresh: SessionTest) {
    const session = await sharedSession()
    if (session && needsRefresh(session)) return withRefreshLock(cookies.lease, () => renew(needsRefresh))
    const account = await adoptSession(session)
    if (unwritten) await withRefreshLock(cookies.lease, writeBack).catch(logWriteFailure)
    return account
  }

  /** Refreshes the session. Must be called with the lock. */
  async function renew(needsRefresh: SessionTest) {
    // Another client may have refreshed the session before this one got the lock.
    const session = await sharedSession()
    if (!session || !needsRefresh(session) || signingOut) return adoptSession(session)

    const usedToken = session.refresh_token
    const refreshed = await refresh(usedToken)
    if (!refreshed) return adoptSession(await clearRefusedSession(usedToken))

    // The old token is invalid now, so nothing that can fail may come before this line.
    unwritten = { session: refreshed, replaces: [...(unwritten?.replaces ?? []), usedToken, refreshed.refresh_token] }
    refreshedAt = Date.now()
    try {
      return await adoptSession(await sharedSession())
    } finally {
      await writeBack().catch(logWriteFailure)
    }
  }

  /**
   * Clears the cookies after the service has refused their token. Keeps a newer session: the lease expires while the
   * computer sleeps, so a web product may have written one.
   */
  async function clearRefusedSession(refused: string) {
    const session = await sharedSession()
    if (session?.refresh_token !== refused) return session
    await cookies.clear()
    return undefined
  }

  async function writeBack() {
    await sharedSession()
    if (!unwritten) return
    await cookies.write(unwritten.session)
    unwritten = undefined
  }

  async function adoptSession(session: SharedSession | undefined) {
    if (signingOut) return null
    lastAdopted = undefined
    const account = await (session ? adoption.adopt(session) : adoption.signedOut())
    lastAdopted = session
    return signingOut ? null : account
  }

  async function sharedSession() {
    await cookiesRestored
    const stored = await cookies.read()
    if (stored && unwritten?.replaces.includes(stored.refresh_token)) return unwritten.session
    // The cookies were changed by a web product.
    unwritten = undefined
    return stored
  }

  /**
   * Marks the async context of a run, so that a call to `ensure` from within it fails instead of waiting for itself.
   * Timers keep the context, but can call `ensure` after the run has ended.
   */
  function runMarked<Value>(work: () => Promise<Value>) {
    const mark = { isOver: false }
    return runContext.run(mark, work).finally(() => (mark.isOver = true))
  }

  const waitForRun = () => Promise.allSettled([pending])

  return {
    ensure,
    sharedSession,
    waitForRun,

    /**
     * Starts a new run even if one is pending. Needed after cookies were written, which the pending run may not have
     * read.
     */
    recheckAccount: () => waitForRun().then(ensure),

    /**
     * Refreshes the session after a service has refused its token, although it is still valid by its expiry date. Not
     * twice a minute, because a service may refuse every token.
     */
    async renewRefused(access: string) {
      throwIfWithinRun()
      await waitForRun()
      return run((session) => session.access_token === access && Date.now() - refreshedAt > REFUSAL_INTERVAL_MS)
    },

    /**
     * Called when cookies have changed. Ignores changes by the desktop itself, which could otherwise refresh a
     * short-lived session in a loop.
     */
    async handleCookieChange() {
      // After a crash, a used refresh token must not be read from disk.
      await Promise.all([waitForRun(), cookies.flush().catch(logFailure("auth", "failed to flush the cookies"))])
      const session = await sharedSession()
      if (!session || !lastAdopted || fingerprint(session) !== fingerprint(lastAdopted)) await ensure()
    },

    /** Signs out. `clear` deletes the data of the web products. Other calls wait until the end. */
    signOut(clear: () => Promise<void>) {
      const done = runMarked(async () => {
        await waitForRun()
        lastAdopted = undefined
        await adoption.signedOut({ byUser: true })
        await clear()
      }).finally(() => (signingOut = undefined))
      signingOut = Promise.allSettled([done])
      return done
    }
  }
}

const isExpiring = (session: SharedSession) => expiryOf(session) - Date.now() / 1000 <= REFRESH_MARGIN_SECONDS
const fingerprint = (session: SharedSession) => [session.access_token, session.refresh_token, expiryOf(session)].join()
const logWriteFailure = logFailure("auth", "failed to store the refreshed session; the next sync tries again")

interface WatchInput {
  sync: Pick<SignInSync, "ensure" | "handleCookieChange">
  /** Whether the user is signing in or out. */
  isBusy: () => boolean
}

/** Checks the sign-in in the background, every minute and when its cookies change. `check` runs at once. */
export function watchSignIn({ sync, isBusy }: WatchInput) {
  const inBackground = (work: () => Promise<unknown>) => () => {
    if (!isBusy()) work().catch((error: unknown) => write("auth", "sign-in not confirmed", { error }, "warn"))
  }
  const check = inBackground(sync.ensure)
  const interval = setInterval(check, CHECK_INTERVAL_MS).unref()
  let debounce: NodeJS.Timeout | undefined

  return {
    check,
    cookiesChanged() {
      clearTimeout(debounce)
      debounce = setTimeout(inBackground(sync.handleCookieChange), COOKIE_DEBOUNCE_MS)
    },
    stop() {
      clearInterval(interval)
      clearTimeout(debounce)
    }
  }
}
