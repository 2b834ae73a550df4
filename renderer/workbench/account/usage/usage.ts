// The account's balance, refreshed while the window is in use.

import { type Accessor, createEffect, createMemo, on, onCleanup } from "solid-js"
import type { AccountScope } from "#common/bridge/account.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createState } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { readUsage } from "#renderer/workbench/account/usage/figures.ts"

interface Props {
  /** Undefined if there are no coins. */
  read: ((scope: AccountScope) => Promise<DesktopResult<unknown>>) | undefined
  owner: Accessor<AccountScope | null>
}

const REFRESH_MS = 45_000

export const { provider: AccountUsageProvider, use: useAccountUsage } = createSimpleContext({
  name: "AccountUsage",
  init: createAccountUsage
})

export function createAccountUsage(props: Props) {
  const [state, update] = createState({ ...readUsage(undefined), loading: false })
  // Compares by content, so a new account object with the same backend and user neither clears the
  // balance nor restarts the polling.
  const scope = createMemo(
    () => {
      const account = props.owner()
      return account && { backend: account.backend, userID: account.userID }
    },
    null,
    { equals: (one, other) => one?.backend === other?.backend && one?.userID === other?.userID }
  )
  const showBalance = (answer: unknown) =>
    update((draft) => Object.assign(draft, readUsage(answer), { loading: false }))
  // Set only while an account is being polled; otherwise a refresh does nothing.
  let refresh: (() => void) | undefined

  // Polls for one account until the effect runs again or is disposed of, which aborts the
  // lifetime.
  function pollBalance(read: NonNullable<Props["read"]>, account: AccountScope) {
    const lifetime = new AbortController()
    let isQueued = false

    async function load() {
      update((draft) => (draft.loading = true))
      const answer = await read(account).catch(logFailure("read the balance"))
      // The read itself isn't cancelled, so an answer for the previous account can still arrive
      // and must not overwrite the current balance.
      if (lifetime.signal.aborted) return
      // If the balance is unknown, none is shown.
      showBalance(answer?.ok ? answer.value : undefined)
      // Calls made during the request become one further request, because the answer already under
      // way may be older than their cause.
      if (!isQueued) return
      isQueued = false
      void load()
    }

    // Unlike a call of refresh, a tick or focus during a request is dropped, not queued.
    const refreshIfIdle = () => void (document.hidden || state.loading || load())
    const timer = setInterval(refreshIfIdle, REFRESH_MS)
    addEventListener("focus", refreshIfIdle, { signal: lifetime.signal })
    document.addEventListener("visibilitychange", refreshIfIdle, { signal: lifetime.signal })
    refresh = () => void (state.loading ? (isQueued = true) : load())
    // Runs before the effect does so again, so the next account's refresh function is set after
    // this one is cleared.
    onCleanup(() => {
      lifetime.abort()
      clearInterval(timer)
      refresh = undefined
    })
    void load()
  }

  createEffect(
    on(scope, (account) => {
      // Also resets the loading flag, which an aborted request leaves set.
      showBalance(undefined)
      if (props.read && account) pollBalance(props.read, account)
    })
  )

  return {
    state,
    /** Whether there is a balance at all. It can still be unknown at the moment. */
    hasBalance: () => Boolean(props.read && scope()),
    /** During a request, any number of calls triggers one more. */
    refresh: () => refresh?.()
  }
}
