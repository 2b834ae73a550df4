// The state behind one review: its goal, its start, and the newest record, which is read for as long as it is shown.

import { type Accessor, createEffect, createMemo, onCleanup, untrack } from "solid-js"
import { isReviewRunning, type ManuscriptReviewRecord } from "#common/cloud/review.ts"
import { reviewMarkdown } from "#common/review/markdown.ts"
import { reviewObject } from "#common/review/report.ts"
import type { ManuscriptReviewSource } from "#renderer/documents/review/source.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, overwrite } from "#renderer/kit/state.ts"
import { failed } from "#renderer/platform/failed.ts"

const READ_AGAIN_AFTER_MS = 5000

type ReviewProblem = "read" | "login" | "closed" | "unsaved" | "start"
export type ManuscriptReviewSession = ReturnType<typeof createManuscriptReviewSession>

interface ReviewState {
  /** As it was typed. */
  goal: string
  /** A start is under way. */
  busy: boolean
  row: ManuscriptReviewRecord | null
  /** The goal form is shown, not the record. */
  compose: boolean
  error: ReviewProblem | undefined
  /** The part of the report that the user has chosen. */
  dimension: string
}

interface Occasion {
  /** Reads the records, also once the document's tab is closed. */
  opened: ManuscriptReviewSource
  /** Nothing while no tab shows the document. */
  source: Accessor<ManuscriptReviewSource | undefined>
  visible: Accessor<boolean>
}

export function createManuscriptReviewSession({ opened, source, visible }: Occasion) {
  const [state, update] = createState<ReviewState>({
    goal: "",
    busy: false,
    row: null,
    compose: true,
    error: undefined,
    dimension: ""
  })
  const setState = (change: Partial<ReviewState>) => update((draft) => Object.assign(draft, change))
  const isAlive = createFreshness().hold()
  /** Held until the next review is asked for, so that no retry can begin a second one, which would cost again. */
  let request: { id: string; goal: string; version: string } | undefined
  let reading: Promise<void> | undefined
  let hasRead = false

  const active = () => state.row !== null && isReviewRunning(state.row)
  const isPreparing = createMemo(() => state.busy || state.row?.phase === "preparing")
  const hasReport = () => Object.keys(reviewObject(state.row?.report)).length > 0

  function show(row: ManuscriptReviewRecord | null) {
    update((draft) => {
      if (row && draft.row) overwrite(draft.row, row)
      else draft.row = row
      const [isAwaited, isFirst] = [row?.requestID === request?.id, !hasRead && draft.goal === ""]
      // A later read must not take away the form in which she writes the goal of another review.
      if (row && (isAwaited || isFirst)) draft.compose = false
      if (row && isAwaited && draft.error === "start") draft.error = undefined
    })
    hasRead = true
  }

  const read = () => (reading ??= readRecord().finally(() => (reading = undefined)))

  async function readRecord() {
    const answer = await opened.restore().catch(failed("read a manuscript review"))
    if (!isAlive()) return
    if (!answer?.ok) return void (state.error || setState({ error: answer?.code === "login" ? "login" : "read" }))
    if (state.error === "read" || state.error === "login") setState({ error: undefined })
    show(answer.value)
  }

  async function start() {
    const goal = state.goal.trim()
    if (state.busy || active() || !goal) return
    setState({ busy: true, error: undefined })
    const error = await submit(goal).catch((reason: unknown) => {
      failed("start a manuscript review")(reason)
      return "start" as const
    })
    if (isAlive()) setState({ busy: false, error })
  }

  /** Answers what stood in its way. */
  async function submit(goal: string): Promise<ReviewProblem | undefined> {
    // A read that began before must not replace the new record.
    await reading
    const document = source()
    if (!document) return "closed"
    if (!(await document.prepare())) return "unsaved"
    const version = document.sourceVersion()

    if (request && (request.goal !== goal || request.version !== version)) {
      // Its answer was lost, so its review may be running.
      await read()
      if (state.error || !state.compose) return state.error
      request = undefined
    }
    request ??= { id: crypto.randomUUID(), goal, version }
    const answer = await document.start(goal, request.id)
    if (!isAlive()) return undefined
    if (!answer.ok) return answer.code === "login" ? "login" : "start"
    show(answer.value)
    setState({ compose: false })
    return undefined
  }

  function again() {
    request = undefined
    setState({ compose: true, goal: "", error: undefined, dimension: "" })
  }

  // The document is compiled for the review at first, and waits for the end of that however long nobody looks.
  const isFollowed = createMemo(() => opened.supported && (visible() || state.row?.phase === "preparing"))
  createEffect(() => {
    if (!isFollowed()) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    async function follow() {
      if (!state.busy) await read()
      if (!isOver) timer = setTimeout(follow, READ_AGAIN_AFTER_MS)
    }
    void untrack(follow)
    onCleanup(() => {
      isOver = true
      clearTimeout(timer)
    })
  })

  // Two compilations of one project at a time would fail the review.
  createEffect(() => {
    const document = source()
    if (isPreparing() && document) onCleanup(untrack(document.pause))
  })

  return {
    supported: opened.supported,
    state,
    setState,
    active,
    start,
    again,
    /** The text has changed since the review began. */
    old: () => Boolean(state.row && source()?.isChangedSince(state.row.sourceVersion)),
    /** Coins, as decimal text. Nothing until they are settled. */
    charged() {
      const { billing_status, coins_charged } = state.row?.billing ?? {}
      return billing_status === "settled" && coins_charged !== null ? coins_charged : undefined
    },
    hasReport: () => hasReport() || Boolean(state.row?.reportMarkdown),
    reportText: () =>
      hasReport() ? reviewMarkdown(state.row?.projectID ?? "", state.row?.report) : (state.row?.reportMarkdown ?? "")
  }
}
