// Runs the reviews of one session, and decides in which order the answers are sent.

import { setTimeout as sleep } from "node:timers/promises"
import { isDeepStrictEqual } from "node:util"
import type { ApprovalRecord, ApprovalState } from "#common/bridge/approval.ts"
import { messageText } from "#common/native/message-text.ts"
import { type ApprovalDecision, approvalFallback } from "#desktop/approval/decision.ts"
import type { ApprovalEvidence, ApprovalScope } from "#desktop/approval/evidence/evidence.ts"
import { REVIEW_FAILED } from "#desktop/approval/model.ts"
import { RequestResolved } from "#desktop/approval/server.ts"

interface ReviewSteps {
  /** Switches the mode on for the plugin. The result stays valid until `disable` is called. */
  enable: (signal: AbortSignal) => Promise<{ scope: ApprovalScope; disable: () => Promise<void> }>
  /** Returns the ids of all pending requests of the session. */
  pendingIDs: (scope: ApprovalScope, signal: AbortSignal) => Promise<string[]>
  /** Throws `RequestResolved` if the request no longer needs an answer. */
  read: (scope: ApprovalScope, requestID: string, signal: AbortSignal) => Promise<ApprovalEvidence>
  /** Returns a decision if none is needed from the model. */
  automatic: (evidence: ApprovalEvidence, signal: AbortSignal) => Promise<ApprovalDecision | undefined>
  /** Runs before an automatic approval is sent. May return a function that reverts it. */
  authorize: (evidence: ApprovalEvidence, signal: AbortSignal) => Promise<(() => Promise<void>) | undefined>
  /** Returns undefined if another window is already reviewing the request. */
  review: (evidence: ApprovalEvidence, signal: AbortSignal) => Promise<ApprovalDecision | undefined>
  reply: (scope: ApprovalScope, decision: ApprovalDecision, signal: AbortSignal) => Promise<void>
}

/** The state between switching the mode on and off. */
interface Mode {
  controller: AbortController
  activation: ReturnType<ReviewSteps["enable"]>
  reviews: Map<string, Promise<boolean>>
  /** Reviews without a decision, and those whose approval is being sent. */
  undecidedReviews: Set<Promise<unknown>>
  deniedIDs: Set<string>
  runInSlot: ReturnType<typeof createSlots>
}

const MAX_RECORDS = 50
const REVIEWS_AT_ONCE = 3
/** Requests can arrive shortly before the click that switches the mode on, because the page sends them immediately. */
const ARRIVAL_MS = 200

export function createApprovalReviewer(steps: ReviewSteps) {
  const records: ApprovalRecord[] = []
  let mode: Mode | undefined
  /** Settles when the last change of the mode has taken effect. The next change waits for it. */
  let lastChange: Promise<unknown> = Promise.resolve()

  /** Changes the mode. Requests that arrive from now on use the new mode, even while it is still being switched on. */
  async function setMode(enabled: boolean) {
    if (enabled) mode ??= turnOn()
    else if (mode) turnOff(mode)
    await lastChange
    return state()
  }

  function turnOn(): Mode {
    const controller = new AbortController()
    const enable = () => steps.enable(controller.signal)
    const activation = lastChange.then(enable, enable)
    const next: Mode = {
      controller,
      activation,
      reviews: new Map(),
      undecidedReviews: new Set(),
      deniedIDs: new Set(),
      runInSlot: createSlots()
    }
    activation.catch(() => {
      if (mode === next) [mode, lastChange] = [undefined, Promise.resolve()]
    })
    lastChange = activation
    return next
  }

  function turnOff({ controller, activation }: Mode) {
    mode = undefined
    controller.abort(new Error("Smart approval was switched off"))
    lastChange = activation.then(
      ({ disable }) => disable(),
      () => undefined
    )
  }

  async function state(): Promise<ApprovalState> {
    await lastChange.catch(() => undefined)
    return { enabled: mode !== undefined, records: [...records] }
  }

  /** Returns true if the request needs no further review, whatever the outcome was. */
  async function review(requestID: string) {
    if (!mode) await sleep(ARRIVAL_MS)
    const current = mode
    const enabled = await current?.activation.catch(() => undefined)
    if (!current || !enabled) return false
    return startReview(current, enabled.scope, requestID)
  }

  function startReview(current: Mode, scope: ApprovalScope, requestID: string) {
    const review = current.reviews.get(requestID) ?? runReview(current, scope, requestID)
    current.reviews.set(requestID, review)
    return review
  }

  async function runReview(current: Mode, scope: ApprovalScope, requestID: string) {
    const { signal } = current.controller
    const decided = Promise.withResolvers<void>()
    const markDecided = () => (current.undecidedReviews.delete(decided.promise), decided.resolve())
    current.undecidedReviews.add(decided.promise)
    try {
      const decision = await current.runInSlot(() => decide(scope, requestID, signal))
      if (decision?.decision === "deny") {
        current.deniedIDs.add(requestID)
        markDecided()
        record(await deny(current, scope, decision))
      } else if (decision) record({ ...decision, applied: decision.decision === "approve_once" })
      return true
    } catch (error) {
      if (signal.aborted) return false
      if (error instanceof RequestResolved) return true
      console.warn("A permission request is left to the user", error)
      record({ ...approvalFallback(requestID, REVIEW_FAILED), applied: false })
      return true
    } finally {
      markDecided()
    }
  }

  /**
   * Sends a denial after all other answers, because the server treats it as the answer to every pending request of the
   * session.
   */
  async function deny(current: Mode, scope: ApprovalScope, decision: ApprovalDecision) {
    const { undecidedReviews, deniedIDs } = current
    const { signal } = current.controller
    for (const id of await steps.pendingIDs(scope, signal)) void startReview(current, scope, id)
    while (undecidedReviews.size > 0) await Promise.all(undecidedReviews)
    const isAlone = (await steps.pendingIDs(scope, signal)).every((id) => deniedIDs.has(id))
    // A denial would also reject the requests that the user has to decide.
    if (!isAlone)
      return {
        ...approvalFallback(decision.requestID, messageText("approval.betterRefused", { reason: decision.reason })),
        applied: false
      }
    await steps.reply(scope, decision, signal)
    return { ...decision, applied: true }
  }

  /** Returns the decision. An approval has already been sent by then. */
  async function decide(scope: ApprovalScope, requestID: string, signal: AbortSignal) {
    const evidence = await steps.read(scope, requestID, signal)
    const automatic = await steps.automatic(evidence, signal)
    if (automatic) {
      const undo = await steps.authorize(evidence, signal)
      await steps.reply(scope, automatic, signal).catch(async (error: unknown) => {
        await undo?.()
        throw error
      })
      return automatic
    }

    const decision = await steps.review(evidence, signal)
    if (decision?.decision !== "approve_once") return decision
    // The file or page may have changed while the model was deciding.
    const currentEvidence = await steps.read(scope, requestID, signal)
    if (!isDeepStrictEqual(partsToCompare(currentEvidence), partsToCompare(evidence)))
      return approvalFallback(requestID, messageText("approval.changed"))
    await steps.reply(scope, decision, signal)
    return decision
  }

  function record(entry: ApprovalRecord) {
    records.push(entry)
    if (records.length > MAX_RECORDS) records.shift()
  }

  return { setMode, state, review }
}

/** Compares only the identity of a page, because other parts, such as advertisements, change all the time. */
const partsToCompare = ({ surface, ...evidence }: ApprovalEvidence) => ({
  ...evidence,
  surface: surface && [surface.identity, surface.risky]
})

function createSlots() {
  const waiting: (() => void)[] = []
  let free = REVIEWS_AT_ONCE
  return async <Result>(work: () => Promise<Result>) => {
    if (free > 0) free--
    else await new Promise<void>((start) => waiting.push(start))
    try {
      return await work()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else free++
    }
  }
}
