// Keeps the desktop's account in step with the session in the cookies, and refreshes that session before it expires.

import { AsyncLocalStorage } from "node:async_hooks"
import type { DesktopAccount } from "#common/bridge/account.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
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
  /** What has to be in the cookies before they are first read. Never rejects. */
  prepared?: Promise<unknown> | undefined
}

type Rule = (session: SharedSession) => boolean

const REFRESH_MARGIN_SECONDS = 600

export function createSignInSync({ cookies, adoption, refresh, prepared }: SyncInput) {
  const withinRun = new AsyncLocalStorage<{ isOver: boolean }>()
  let pending: Promise<DesktopAccount | null> | undefined
  /** From its request to its end. A sync that it has overtaken drops its result. */
  let signingOut: Promise<unknown> | undefined
  /** A refreshed session that the cookies don't hold yet. It stands in for those with one of these refresh tokens. */
  let unwritten: { session: SharedSession; replaces: string[] } | undefined
  let lastAdopted: SharedSession | undefined

  /** Answers who is signed in, and rejects when that can't be confirmed. All callers share one run. */
  const ensure = () => run(isExpiring)

  async function run(needsRefresh: Rule): Promise<DesktopAccount | null> {
    if (withinRun.getStore()?.isOver === false) throw new Error("The sign-in sync would wait for itself")
    if (signingOut) return signingOut.then(ensure)
    return (pending ??= marked(() => synchronize(needsRefresh)).finally(() => (pending = undefined)))
  }

  async function synchronize(needsRefresh: Rule) {
    const session = await sharedSession()
    if (session && needsRefresh(session)) return withRefreshLock(cookies.lease, () => renew(needsRefresh))
    const account = await follow(session)
    if (unwritten) await withRefreshLock(cookies.lease, writeBack).catch(failedToWrite)
    return account
  }

  /** Runs under the lease. */
  async function renew(needsRefresh: Rule) {
    // Whoever held the lease before may have refreshed the session.
    const session = await sharedSession()
    if (!session || !needsRefresh(session) || signingOut) return follow(session)

    const spent = session.refresh_token
    const fresh = await refresh(spent)
    if (!fresh) return follow(await dropLost(spent))

    // The old token is worthless now, so nothing that can fail comes before this line.
    unwritten = { session: fresh, replaces: [...(unwritten?.replaces ?? []), spent, fresh.refresh_token] }
    try {
      return await follow(await sharedSession())
    } finally {
      await writeBack().catch(failedToWrite)
    }
  }

  /** A lease lapses while the computer sleeps, so a product may have stored a newer session during the request. */
  async function dropLost(refused: string) {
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

  async function follow(session: SharedSession | undefined) {
    if (signingOut) return null
    lastAdopted = undefined
    const account = await (session ? adoption.adopt(session) : adoption.signedOut())
    lastAdopted = session
    return signingOut ? null : account
  }

  async function sharedSession() {
    await prepared
    const stored = await cookies.read()
    if (stored && unwritten?.replaces.includes(stored.refresh_token)) return unwritten.session
    // Somebody else has signed out or in, or has refreshed the session.
    unwritten = undefined
    return stored
  }

  /** What a run starts, such as a timer, keeps its mark; once the run is over, it may call `ensure` like anybody. */
  function marked<Value>(work: () => Promise<Value>) {
    const mark = { isOver: false }
    return withinRun.run(mark, work).finally(() => (mark.isOver = true))
  }

  const settled = () => Promise.allSettled([pending])

  return {
    ensure,
    sharedSession,
    settled,

    /** For whoever has just written the cookies: a sync that is under way has read the earlier ones. */
    ensureAnew: () => settled().then(ensure),

    /** For a token that a service has refused before its time: it was revoked, or this computer's clock is behind. */
    forceRefresh: () => settled().then(() => run(() => true)),

    /** The desktop hears of its own writes too, and a sync for each could refresh a short-lived session without end. */
    async followCookies() {
      // After a crash, a token that a product has spent must not come back from disk.
      await Promise.all([settled(), cookies.flush().catch(logFailure("auth", "failed to flush the cookies"))])
      const session = await sharedSession()
      if (!session || !lastAdopted || fingerprint(session) !== fingerprint(lastAdopted)) await ensure()
    },

    /** `clear` empties the products' partition. Whoever asks meanwhile is answered afterwards. */
    signOut(clear: () => Promise<void>) {
      const done = marked(async () => {
        await settled()
        lastAdopted = undefined
        await adoption.signedOut()
        await clear()
      }).finally(() => (signingOut = undefined))
      signingOut = Promise.allSettled([done])
      return done
    }
  }
}

const isExpiring = (session: SharedSession) => expiryOf(session) - Date.now() / 1000 <= REFRESH_MARGIN_SECONDS
const fingerprint = (session: SharedSession) => [session.access_token, session.refresh_token, expiryOf(session)].join()
const failedToWrite = logFailure("auth", "failed to store the refreshed session; the next sync tries again")
