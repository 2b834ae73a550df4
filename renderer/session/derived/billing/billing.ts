// Polls the cost of the open session while the page is visible.

import { createEffect, createMemo, createSignal, on, onCleanup } from "solid-js"
import type { SessionBill } from "#common/cloud/billing.ts"
import type { Message, Part } from "#common/message.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { billingTurns } from "#renderer/session/derived/billing/turns.ts"

interface Props {
  sessionID: string | undefined
  messages: readonly Message[]
  parts: Readonly<Record<string, readonly Part[]>>
  /** Loads the messages that the oldest turn on the page lacks. Their tasks have a cost too. */
  completeTurn: (sessionID: string) => Promise<void>
}

/** The costs of a draft. */
const NOTHING: SessionBill = {
  sessionID: "",
  total: { coins: null, model: null, products: null, incomplete: false },
  entries: [],
  turns: {}
}

const SETTLE_MS = 500
const POLL_MS = 15_000
const MAX_DOUBLINGS = 3

export const { provider: SessionBillingProvider, useOptional: useSessionBilling } = createSimpleContext({
  name: "SessionBilling",
  init: createSessionBilling
})

function createSessionBilling(props: Props) {
  const { billing } = usePlatform()
  const [report, setReport] = createSignal<SessionBill>()
  const [failed, setFailed] = createSignal(false)
  /** Discards responses for a previous session or account. */
  const freshness = createFreshness()
  let isAsking = false
  let isDisposed = false
  let failures = 0
  let timer: number | undefined

  function schedule(delayMs: number) {
    clearTimeout(timer)
    timer = setTimeout(refresh, delayMs)
  }

  async function refresh(): Promise<void> {
    const { sessionID } = props
    if (isDisposed || isAsking || !sessionID || !billing || document.hidden) return
    const isFresh = freshness.capture()
    isAsking = true
    await props.completeTurn(sessionID).catch(logFailure("load the rest of a turn"))
    const answer = await billing
      .sessionBilling(sessionID, billingTurns(props.messages, props.parts))
      .catch(logFailure("ask what the session has cost"))
    isAsking = false
    if (!isFresh()) return refresh()
    failures = answer?.ok ? 0 : Math.min(failures + 1, MAX_DOUBLINGS)
    setReport(answer?.ok ? answer.value : undefined)
    setFailed(!answer?.ok)
    schedule(POLL_MS * 2 ** failures)
  }

  function startOver() {
    freshness.invalidate()
    setReport(undefined)
    setFailed(false)
    schedule(SETTLE_MS)
  }

  if (billing) {
    const sessionID = createMemo(() => props.sessionID)
    const finished = createMemo(
      () => props.messages.filter((each) => each.role === "assistant" && each.time.completed).length
    )
    createEffect(on(sessionID, startOver))
    createEffect(on(finished, () => schedule(SETTLE_MS)))

    let userID: string | undefined
    const unsubscribe = billing.subscribeAccount((account) => {
      if (account?.userID !== userID) startOver()
      userID = account?.userID
    })
    // Polling stops while the page is hidden, so it has to be started again.
    const resume = () => schedule(SETTLE_MS)
    document.addEventListener("visibilitychange", resume)
    onCleanup(() => {
      isDisposed = true
      clearTimeout(timer)
      unsubscribe()
      document.removeEventListener("visibilitychange", resume)
    })
  }

  return { report: () => (props.sessionID ? report() : NOTHING), failed, refresh }
}
