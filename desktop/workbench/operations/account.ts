// Who is signed in, signing in, and signing out.

import type { BrowserWindow } from "electron"
import type { DesktopAccount } from "#common/bridge/account.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { within } from "#desktop/shell/within.ts"
import { attempt, confirmAccount, failure } from "#desktop/workbench/as-account.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"
import { hostedSignIn } from "#desktop/workbench/sign-in/hosted.ts"
import { sessionAccount } from "#desktop/workbench/sign-in/session.ts"

/** How long a window stays covered while her session is being refreshed. */
const REFRESH_WAIT_MS = 1000

/** Her files and conversations are on this computer, so a sign-in service that is slow or away does not lock her out. */
export async function signedInAccount(runtime: DesktopRuntime) {
  const local = await localAccount(runtime)
  if (local) return local
  const confirmed = confirmAccount(runtime)
  const isConfirmed = await within(REFRESH_WAIT_MS, confirmed).catch(() => false)
  if (isConfirmed) return confirmed
  if (!(await runtime.sync.sharedSession())) return null
  return (await vouchedAccount(runtime)) ?? confirmed
}

/** Settles when the data that is open is known to be that of the user in the cookies, if need be by a switch. */
export async function confirmOpenAccount(runtime: DesktopRuntime) {
  if (!(await localAccount(runtime)) && !(await vouchedAccount(runtime))) await runtime.sync.ensure()
}

/** The local services have one user, so a start need not wait for the cookies to learn who she is. */
const localAccount = async (runtime: DesktopRuntime) => runtime.local && openAccount(runtime)

/** The saved account, if the cookies name the same user and her data is open. */
async function vouchedAccount(runtime: DesktopRuntime) {
  const shared = await runtime.sync.sharedSession()
  const open = await openAccount(runtime)
  return shared && sessionAccount(shared).userID === open?.userID ? open : undefined
}

async function openAccount({ client, accounts, adoption }: DesktopRuntime): Promise<DesktopAccount | undefined> {
  const saved = await client.status().catch(() => undefined)
  return saved && accounts.isOpen(saved) ? { ...saved, name: adoption.current()?.name ?? "" } : undefined
}

/** `reload` tells that the asking page is about to be loaded again, for the account. */
export async function login(
  runtime: DesktopRuntime,
  parent: BrowserWindow
): Promise<DesktopResult<DesktopAccount, { reload: boolean }>> {
  if (runtime.isBusy()) return failure("unavailable")
  runtime.adoption.forgetFailure()
  const answer = await runtime.whileBusy(() => attempt(() => signIn(runtime, parent)))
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
  // The cookies may be there already, after a switch that has failed.
  const present = await sync.ensureAnew().catch(logFailure("auth", "the earlier sign-in is of no use"))
  if (present) return present

  if (local) await cookies.write(await local.signIn())
  else await askUser(runtime, parent)
  runtime.adoption.forgetFailure()
  const account = await sync.ensureAnew()
  if (!account) throw new QuorvelError("login", "请先登录")
  return account
}

async function askUser({ cookies, partition, products, client }: DesktopRuntime, parent: BrowserWindow) {
  const { authOrigin, urls } = products
  if (!authOrigin) throw new Error("The address of the sign-in pages is not set")
  const { authURL } = client.config
  // A session that could not be refreshed would close the window before she has seen it.
  const useless = (await cookies.read())?.refresh_token
  const hasSession = async () => ![undefined, useless].includes((await cookies.read())?.refresh_token)
  const related = [...Object.values(urls), ...(authURL ? [authURL] : [])]
  if (!(await hostedSignIn({ partition, authOrigin, related, parent, hasSession })))
    throw new QuorvelError("login", "请先登录")
}
