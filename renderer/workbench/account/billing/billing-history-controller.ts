/*
 * Holds the state behind the billing history dialog: the chosen scope, the account's transactions,
 * their error and a loading flag per scope. A change of account, a change of scope and the refresh
 * button all go through the same refresh, which asks either the session's billing or the
 * platform's coin service. The account's rows are kept here, while the session's report stays with
 * the session billing object that is passed through. A freshness check taken before each request
 * keeps answers for an earlier account out of the state.
 */
import { createEffect, createMemo, createSignal, on } from "solid-js"
import type { CoinHistory } from "#common/cloud/coins.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSessionBilling } from "#renderer/session/derived/billing/billing.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"

type BillingScope = "session" | "account"

export function createBillingHistory() {
  const platform = usePlatform()
  const shell = useShell()
  const sessionBilling = useSessionBilling()
  /** Undefined without a model gateway, because only a gateway records what a session costs. */
  const session = platform.billing && sessionBilling
  const [scope, setScope] = createSignal<BillingScope>(session ? "session" : "account")
  const [history, setHistory] = createSignal<CoinHistory>()
  const [error, setError] = createSignal<"quorvel.billing.unavailable" | "quorvel.billing.desktopRequired">()
  // One flag per scope, so that a slow request of one doesn't make the other look empty.
  const [loading, updateLoading] = createState({ session: false, account: false })
  // As a memo, it wakes the effect below only when the key differs, not at each change of the
  // shell state it reads.
  const account = createMemo(() => accountKey(shell.state))
  const freshness = createFreshness()

  async function refresh() {
    // Read once, because the user can switch the scope during the request, and the flag lowered at
    // the end must be the one that was raised.
    const requestedScope = scope()
    const isFresh = freshness.capture()
    // A second request for the same scope is dropped while one is running; the other scope can
    // still load.
    if (loading[requestedScope]) return
    updateLoading((draft) => (draft[requestedScope] = true))
    await (requestedScope === "session" ? session?.refresh() : readAccount(isFresh))
    // After a change of account the flag may already belong to a newer request, which a stale one
    // must not mark as finished.
    if (isFresh()) updateLoading((draft) => (draft[requestedScope] = false))
  }

  /** If the request fails, the current rows stay. */
  async function readAccount(isFresh: () => boolean) {
    if (!platform.coins) return setError("quorvel.billing.desktopRequired")
    setError(undefined)
    // A rejected request is logged and leaves no answer, so it ends in the same error as a
    // refusal.
    const answer = await platform.coins.billingHistory(1).catch(logFailure("read the coin history"))
    if (!isFresh()) return
    return answer?.ok ? setHistory(answer.value) : setError("quorvel.billing.unavailable")
  }

  // Also runs when the dialog is created, which makes the first request. Through "on" only the
  // account is tracked, so the scope and flags that refresh reads don't trigger this reset.
  createEffect(
    on(account, () => {
      // The order matters. Pending answers are invalidated first, and the flags are lowered before
      // refresh, which would otherwise return early because of the old account's request.
      freshness.invalidate()
      setHistory(undefined)
      setError(undefined)
      updateLoading((draft) => Object.assign(draft, { session: false, account: false }))
      void refresh()
    })
  )

  return {
    session,
    scope,
    history,
    error,
    isLoading: () => loading[scope()],
    refresh,
    // A null choice changes nothing. The scope is set before refresh reads it, and returning to a
    // scope loads it again.
    choose(next: BillingScope | null) {
      if (!next) return
      setScope(next)
      void refresh()
    }
  }
}
