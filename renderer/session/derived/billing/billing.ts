// Polls the cost of the open session while the page is visible.

import { createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import type { SessionBill } from "#common/cloud/billing.ts"
import type { Message, Part, StoredMessage } from "#common/records/message.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { billingTurns, taskOf } from "#renderer/session/derived/billing/turns.ts"

interface Props {
  sessionID: string | undefined
  messages: readonly Message[]
  parts: Readonly<Record<string, readonly Part[]>>
  /** Reads the messages that the oldest turn on the page lacks, from the newest back. Their tasks have a cost too. */
  readRestOfTurn: (sessionID: string, promptID: string) => AsyncIterable<readonly StoredMessage[]>
}

interface TurnStart {
  promptID: string
  messages: readonly StoredMessage[]
}

/** The costs of a draft. */
const DRAFT_BILL: SessionBill = {
  sessionID: "",
  total: { coins: null, model: null, products: null, incomplete: false },
  entries: [],
  turns: {}
}

/**
 * Session changes, finished answers and visibility changes all wait this long. Each one replaces
 * the pending timer, so a burst of them within half a second leads to one request.
 */
const SETTLE_MS = 500
const POLL_MS = 15_000
/**
 * Caps the growth of the delay: 15 s while requests succeed, then 30 s, 60 s and 120 s after one,
 * two, and three or more failures in a row.
 */
const MAX_DOUBLINGS = 3

export const { provider: SessionBillingProvider, useOptional: useSessionBilling } = createSimpleContext({
  name: "SessionBilling",
  init: createSessionBilling
})

function createSessionBilling(props: Props) {
  const { billing } = usePlatform()
  const [report, setReport] = createSignal<SessionBill>()
  const [hasFailed, setFailed] = createSignal(false)
  /** Discards responses for a previous session or account. */
  const freshness = createFreshness()
  // Allows one request at a time. A refresh that is called meanwhile just returns, because the
  // running one schedules the next poll itself.
  let isRequesting = false
  // A request that ends after cleanup still sets a timer. This flag makes that last refresh return
  // without asking again.
  let isDisposed = false
  let failures = 0
  let timer: number | undefined
  // Kept across polls, so the older messages of a turn are read once and not every 15 seconds. It
  // is replaced when another message becomes the first on the page.
  let knownTurnStart: TurnStart | undefined

  function scheduleRefresh(delayMs: number) {
    clearTimeout(timer)
    timer = setTimeout(refresh, delayMs)
  }

  // Polling is a chain: each completed request schedules the next. An early return schedules
  // nothing, so the chain then rests until a session, account, answer or visibility event starts
  // it again.
  async function refresh(): Promise<void> {
    const { sessionID } = props
    if (isDisposed || isRequesting || !sessionID || !billing || document.hidden) return
    const isFresh = freshness.capture()
    isRequesting = true
    // A failed read is caught separately, so the cost is still requested for the loaded messages.
    // Since knownTurnStart isn't updated, the next poll tries to read again.
    const turnStart = await readTurnStart(sessionID).catch(logFailure("read the rest of a turn"))
    const answer = await billing
      .sessionBilling(sessionID, listTurns(turnStart))
      .catch(logFailure("ask what the session has cost"))
    // Must be reset before the freshness check, or the repeated refresh below would return at once
    // and polling would end.
    isRequesting = false
    if (!isFresh()) return refresh()
    failures = answer?.ok ? 0 : Math.min(failures + 1, MAX_DOUBLINGS)
    // A failure also removes the last known report, so an outdated amount doesn't stay on display.
    setReport(answer?.ok ? answer.value : undefined)
    setFailed(!answer?.ok)
    scheduleRefresh(POLL_MS * 2 ** failures)
  }

  /** Returns what the page lacks of its oldest turn, with only those parts that have started a task. */
  async function readTurnStart(sessionID: string): Promise<TurnStart | undefined> {
    const promptID = props.messages[0]?.id
    if (!promptID || promptID === knownTurnStart?.promptID) return knownTurnStart
    const messages: StoredMessage[] = []
    // Pages arrive from the newest back, so each goes in front as a block: [a3, a4] and then [a1,
    // a2] become [a1, a2, a3, a4].
    for await (const page of props.readRestOfTurn(sessionID, promptID))
      messages.unshift(
        ...page.map(({ info, parts }) => ({ info, parts: parts.filter((part) => taskOf(part).length > 0) }))
      )
    const turnStart = { promptID, messages }
    // The session can change while pages are being read. A late result must not replace what is
    // known about the current one.
    if (sessionID === props.sessionID) knownTurnStart = turnStart
    return turnStart
  }

  function listTurns(turnStart: TurnStart | null | undefined) {
    const { messages, parts } = untrack(() => ({ messages: props.messages, parts: props.parts }))
    const start = turnStart && messages[0]?.id === turnStart.promptID ? turnStart.messages : []
    // Some of them may have been loaded since.
    const loaded = new Set(messages.map(({ id }) => id))
    const missing = start.filter(({ info }) => !loaded.has(info.id))
    const missingParts = new Map(missing.map((message) => [message.info.id, message.parts]))
    // The missing messages belong right after the prompt: [u, a3] with a1 and a2 missing becomes
    // [u, a1, a2, a3]. billingTurns needs a prompt before its answers and gives a task to the
    // first turn that names it.
    const all = [...messages.slice(0, 1), ...missing.map(({ info }) => info), ...messages.slice(1)]
    return billingTurns(all, (id) => parts[id] ?? missingParts.get(id) ?? [])
  }

  function restartPolling() {
    freshness.invalidate()
    setReport(undefined)
    setFailed(false)
    scheduleRefresh(SETTLE_MS)
  }

  if (billing) {
    const sessionID = createMemo(() => props.sessionID)
    const finishedCount = createMemo(
      () => props.messages.filter((each) => each.role === "assistant" && each.time.completed).length
    )
    // Also runs on creation, which starts the first poll.
    createEffect(on(sessionID, restartPolling))
    createEffect(on(finishedCount, () => scheduleRefresh(SETTLE_MS)))

    let userID: string | undefined
    const unsubscribe = billing.subscribeAccount((account) => {
      // Updates for the same user keep the report. Another user, signing in or signing out
      // discards it, along with any answer still on its way.
      if (account?.userID !== userID) restartPolling()
      userID = account?.userID
    })
    // Polling stops while the page is hidden, so it has to be started again.
    const resume = () => scheduleRefresh(SETTLE_MS)
    // The event fires on hiding too. The refresh then finds the page hidden and ends the chain.
    document.addEventListener("visibilitychange", resume)
    onCleanup(() => {
      isDisposed = true
      clearTimeout(timer)
      unsubscribe()
      document.removeEventListener("visibilitychange", resume)
    })
  }

  return { report: () => (props.sessionID ? report() : DRAFT_BILL), hasFailed, refresh }
}
