// Signing in and out, and finding out who is signed in.

import type { BrowserWindow } from "electron"
import type { DesktopAccount } from "#common/bridge/account.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { confirmAccount, failure, resultOf } from "#desktop/workbench/run-as-account.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"
import { showSignInWindow } from "#desktop/workbench/sign-in/hosted.ts"
import { sessionAccount } from "#desktop/workbench/sign-in/session.ts"

/** How long a window waits while the session is refreshed. */
const REFRESH_WAIT_MS = 1000

/**
 * Returns the signed-in account. If the sign-in service is slow or offline, the saved account is enough, because files
 * and conversations are on this computer.
 */
export async function signedInAccount(runtime: DesktopRuntime) {
  const local = await localAccount(runtime)
  if (local) return local
  const confirmed = confirmAccount(runtime)
  const isConfirmed = await resolvesWithin(REFRESH_WAIT_MS, confirmed).catch(() => false)
  if (isConfirmed) return confirmed
  if (!(await runtime.sync.sharedSession())) return null
  return (await matchingSavedAccount(runtime)) ?? confirmed
}

/** Makes sure that the open data belongs to the user in the cookies. Switches accounts if necessary. */
export async function confirmOpenAccount(runtime: DesktopRuntime) {
  if (!(await localAccount(runtime)) && !(await matchingSavedAccount(runtime))) await runtime.sync.ensure()
}

/** With the local services there is only one user, so the cookies don't have to be read. */
const localAccount = async (runtime: DesktopRuntime) => runtime.local && openAccount(runtime)

/** Returns the saved account if it matches the cookies and its data is open. */
async function matchingSavedAccount(runtime: DesktopRuntime) {
  const shared = await runtime.sync.sharedSession()
  const open = await openAccount(runtime)
  return shared && sessionAccount(shared).userID === open?.userID ? open : undefined
}

async function openAccount({ client, accounts, adoption }: DesktopRuntime): Promise<DesktopAccount | undefined> {
  const saved = await client.status().catch(() => undefined)
  return saved && accounts.isOpen(saved) ? { ...saved, name: adoption.current()?.name ?? "" } : undefined
}

/** `reload` tells the page that it will be reloaded for the new account. */
export async function login(
  runtime: DesktopRuntime,
  parent: BrowserWindow
): Promise<DesktopResult<DesktopAccount, { reload: boolean }>> {
  if (runtime.isBusy()) return failure("unavailable")
  runtime.adoption.forgetFailure()
  const answer = await runtime.whileBusy(() => resultOf(() => signIn(runtime, parent)))
  return answer.ok ? { ...answer, reload: runtime.isStale(parent) } : answer
}

export async function logout(runtime: DesktopRuntime): Promise<DesktopResult<null, { reload: boolean }>> {
  const { sync, adoption, cookies, partition } = runtime
  if (runtime.isBusy()) return failure("unavailable")
  adoption.forgetFailure()
  async function clear() {
    await cookies.clear()
    await Promise.all([partition.clearStorageData(), partition.clearCache()])
  }
  try {
    await runtime.whileBusy(() => sync.signOut(clear))
    return { ok: true, value: null, reload: true }
  } catch (error) {
    return failure("unavailable", error)
  }
}

async function signIn(runtime: DesktopRuntime, parent: BrowserWindow) {
  const { sync, cookies, local } = runtime
  // After a failed account switch, the cookies are already there.
  const earlierAccount = await sync.recheckAccount().catch(logFailure("auth", "the earlier sign-in is of no use"))
  if (earlierAccount) return earlierAccount

  if (local) await cookies.write(await local.signIn())
  else await askUser(runtime, parent)
  runtime.adoption.forgetFailure()
  const account = await sync.recheckAccount()
  if (!account) throw new QuorvelError("login", "请先登录")
  return account
}

async function askUser({ cookies, partition, products, client }: DesktopRuntime, parent: BrowserWindow) {
  const { authOrigin, urls } = products
  if (!authOrigin) throw new Error("The address of the sign-in pages is not set")
  const { authURL } = client.config
  // Ignores a session that could not be refreshed. It would close the sign-in window at once.
  const refusedToken = (await cookies.read())?.refresh_token
  const hasSession = async () => ![undefined, refusedToken].includes((await cookies.read())?.refresh_token)
  const relatedURLs = [...Object.values(urls), ...(authURL ? [authURL] : [])]
  if (!(await showSignInWindow({ partition, authOrigin, relatedURLs, parent, hasSession })))
    throw new QuorvelError("login", "请先登录")
}
