// Keeps the account up to date, and signs in and out.

import { onCleanup } from "solid-js"
import type { DesktopAccount, EntryStage } from "#common/bridge/account.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import type { ShellState, ShellStore } from "#renderer/workbench/shell/state/shell-state.ts"

export function createSignIn({ state, setState }: ShellStore, native: ShellBridge | undefined) {
  const freshness = createFreshness()
  const reportStage = (stage: EntryStage) =>
    void native?.entryStage(stage).catch(logFailure("tell the window what it shows"))

  function showAccount(account: DesktopAccount | null, more?: Partial<ShellState>) {
    freshness.invalidate()
    setState({ account, login: !account, ...(account ? { error: false } : { menuOpen: false }), ...more })
    reportStage(account ? "workbench" : "welcome")
  }

  async function readInfo(native: ShellBridge) {
    const isFresh = freshness.capture()
    const info = await native.info().catch(logFailure("read the account"))
    // An account event that arrived during the request is newer than its answer.
    const account = info && isFresh() ? info.account : state.account
    showAccount(account, { ...info, account, ready: true, error: !info && !account })
  }

  async function startLogin() {
    if (!native || state.busy) return
    setState({ login: true, busy: true, error: false })
    reportStage("login")
    const answer = await native.login().catch(logFailure("sign in"))
    if (!answer?.ok) {
      setState({ busy: false, error: true })
      // The user may have signed in through another window in the meantime.
      return state.login ? reportStage("welcome") : undefined
    }
    // The page is about to reload, so showing the workbench would only flash.
    if (answer.reload) return
    showAccount(answer.value, { busy: false })
    // If the first request failed, the environment and the URLs are still unknown.
    if (!state.release) await readInfo(native)
  }

  async function logout() {
    if (!native || state.busy) return
    setState({ menuOpen: false, busy: true, error: false })
    const answer = await native.logout().catch(logFailure("sign out"))
    if (answer?.ok) showAccount(null, { busy: false })
    else setState({ busy: false, error: true })
  }

  /** Returns true if an account is available, or else starts the sign-in and returns false. */
  function ensureSignedIn() {
    if (!native || state.account) return true
    void startLogin()
    return false
  }

  if (native) {
    onCleanup(native.subscribeAccount((account) => showAccount(account)))
    void readInfo(native)
  }

  return { startLogin, logout, ensureSignedIn }
}
