// The state of one review: its goal, its start, and its latest record, which is polled while visible.

import { type Accessor, createEffect, createMemo, onCleanup, untrack } from "solid-js"
import { isReviewRunning, type ManuscriptReviewRecord } from "#common/cloud/review.ts"
import { recordOf } from "#common/json.ts"
import { reviewMarkdown } from "#common/review/markdown.ts"
import type { ManuscriptReviewSource } from "#renderer/documents/review/source.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, overwrite } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

const POLL_MS = 5000

type ReviewProblem = "read" | "login" | "closed" | "unsaved" | "unconfigured" | "start"
export type ManuscriptReviewSession = ReturnType<typeof createManuscriptReviewSession>

interface ReviewState {
  /** Whether a start request is running. */
  busy: boolean
  row: ManuscriptReviewRecord | null
  /** Whether the goal form is shown instead of the record. */
  compose: boolean
  error: ReviewProblem | undefined
  /** The part of the report that the user has selected. */
  dimension: string
}

interface SessionOptions {
  /** Used for reading records, because it also works after the document's tab is closed. */
  initialSource: ManuscriptReviewSource
  /** Undefined while no tab shows the document. */
  source: Accessor<ManuscriptReviewSource | undefined>
  visible: Accessor<boolean>
}

export function createManuscriptReviewSession({ initialSource, source, visible }: SessionOptions) {
  const [state, update] = createState<ReviewState>({
    busy: false,
    row: null,
    compose: true,
    error: undefined,
    dimension: ""
  })
  const setState = (change: Partial<ReviewState>) => update((draft) => Object.assign(draft, change))
  /** The text as typed, not trimmed. It is stored until a review has started with it. */
  const [typed, updateTyped, typedReady] = persisted(
    Persist.shared(Persist.global(`manuscript-review:${initialSource.identity}`)),
    { goal: "" }
  )
  const setGoal = (goal: string) => updateTyped((draft) => (draft.goal = goal))
  const isAlive = createFreshness().capture()
  /** Kept until a new review is requested. A retry reuses its id, so it can't start and charge for a second review. */
  let request: { id: string; goal: string; version: string } | undefined
  let runningRead: Promise<void> | undefined
  let hasRead = false

  const active = () => state.row !== null && isReviewRunning(state.row)
  const isPreparing = createMemo(() => state.busy || state.row?.phase === "preparing")
  const hasReport = () => Object.keys(recordOf(state.row?.report)).length > 0

  function showRecord(row: ManuscriptReviewRecord | null) {
    const goal = typed.goal.trim()
    const isAwaited = row?.requestID === request?.id
    // A typed goal may be that of the last review, if the app was closed before the start was confirmed.
    const isFirst = !hasRead && (goal === "" || goal === row?.goal)
    update((draft) => {
      if (row && draft.row) overwrite(draft.row, row)
      else draft.row = row
      // Later reads must not close the form while the user types the goal of another review.
      if (row && (isAwaited || isFirst)) draft.compose = false
      if (row && isAwaited && draft.error === "start") draft.error = undefined
    })
    if (row && isAwaited && goal === request?.goal) setGoal("")
    hasRead = true
  }

  const read = () => (runningRead ??= readRecord().finally(() => (runningRead = undefined)))

  async function readRecord() {
    const restoring = initialSource.restore().catch(logFailure("read a manuscript review"))
    const [answer] = await Promise.all([restoring, typedReady.promise])
    if (!isAlive()) return
    if (!answer?.ok) return void (state.error || setState({ error: answer?.code === "login" ? "login" : "read" }))
    if (state.error === "read" || state.error === "login") setState({ error: undefined })
    showRecord(answer.value)
  }

  async function start() {
    const goal = typed.goal.trim()
    if (state.busy || active() || !goal) return
    setState({ busy: true, error: undefined })
    const error = await submit(goal).catch((reason: unknown) => {
      logFailure("start a manuscript review")(reason)
      return "start" as const
    })
    if (isAlive()) setState({ busy: false, error })
  }

  /** Returns the problem that prevented the start, if any. */
  async function submit(goal: string): Promise<ReviewProblem | undefined> {
    // A read that started earlier must not overwrite the new record.
    await runningRead
    const document = source()
    if (!document) return "closed"
    if (!(await document.prepare())) return "unsaved"
    const version = document.sourceVersion()

    if (request && (request.goal !== goal || request.version !== version)) {
      // The answer to the previous request was lost, so that review may be running.
      await read()
      if (state.error || !state.compose) return state.error
      request = undefined
    }
    request ??= { id: crypto.randomUUID(), goal, version }
    const answer = await document.start(goal, request.id)
    if (!isAlive()) return undefined
    if (!answer.ok) return answer.code === "login" || answer.code === "unconfigured" ? answer.code : "start"
    showRecord(answer.value)
    setState({ compose: false })
    return undefined
  }

  function startOver() {
    request = undefined
    setState({ compose: true, error: undefined, dimension: "" })
  }

  // The review begins by compiling the document. Polling continues until that has ended, even while hidden.
  const isPolled = createMemo(() => initialSource.supported && (visible() || state.row?.phase === "preparing"))
  createEffect(() => {
    if (!isPolled()) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let hasEnded = false
    async function poll() {
      if (!state.busy) await read()
      if (!hasEnded) timer = setTimeout(poll, POLL_MS)
    }
    void untrack(poll)
    onCleanup(() => {
      hasEnded = true
      clearTimeout(timer)
    })
  })

  // A second compile of the same project at the same time would make the review fail.
  createEffect(() => {
    const document = source()
    if (isPreparing() && document) onCleanup(untrack(document.pause))
  })

  return {
    supported: initialSource.supported,
    state,
    setState,
    goal: () => typed.goal,
    setGoal,
    active,
    start,
    startOver,
    /** Whether the text has changed since the review started. */
    isOutdated: () => Boolean(state.row && source()?.isChangedSince(state.row.sourceVersion)),
    /** The price in coins, as a decimal string. Undefined until the billing is settled. */
    chargedCoins() {
      const { billing_status, coins_charged } = state.row?.billing ?? {}
      return billing_status === "settled" && coins_charged !== null ? coins_charged : undefined
    },
    hasReport: () => hasReport() || Boolean(state.row?.reportMarkdown),
    reportText: () =>
      hasReport() ? reviewMarkdown(state.row?.projectID ?? "", state.row?.report) : (state.row?.reportMarkdown ?? "")
  }
}
