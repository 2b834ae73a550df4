// Starts reviews, and follows them in the background while the program runs.

import {
  isReviewRunning,
  type LatexReviewRequest,
  type ManuscriptReviewRecord,
  type WordReviewRequest
} from "#common/cloud/review.ts"
import { isUUID } from "#common/json.ts"
import { latexReviewVersion } from "#common/latex/version.ts"
import { isPositiveInteger } from "#desktop/cloud/answer.ts"
import { LATEX_SOURCE } from "#desktop/cloud/review/manuscript/latex.ts"
import type { ReviewSource } from "#desktop/cloud/review/manuscript/source.ts"
import { WORD_SOURCE } from "#desktop/cloud/review/manuscript/word.ts"
import { isReviewID, reviewBase } from "#desktop/cloud/review/product.ts"
import { advanceReview, isSignInError, type ReviewRun } from "#desktop/cloud/review/run.ts"
import { type ReviewStore, wordReviewStore } from "#desktop/cloud/review/store.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

const INTERVAL_MS = 5000
const MAX_GOAL_LENGTH = 2000
const MAX_PATH_LENGTH = 1000
const OTHER_USER = "账号已切换，未提交审稿"

export function createWordReviewService(cloud: Cloud, intervalMs = INTERVAL_MS, source: ReviewSource = WORD_SOURCE) {
  const running = new Map<string, Promise<void>>()
  const timers = new Map<string, NodeJS.Timeout>()
  const stop = new AbortController()

  const storeOf = (accountID: string, documentID: string) => wordReviewStore(cloud, accountID, documentID, source.kind)

  /**
   * Runs `continueReview` for a document, at most once at a time. With `isNewReview`, another run starts afterwards,
   * because a review was added that the current run doesn't know.
   */
  function launch(store: ReviewStore, isNewReview = false) {
    const { key } = store
    const current = running.get(key)
    if (stop.signal.aborted || (current && !isNewReview)) return
    if (current) return void current.then(() => launch(store, isNewReview))
    clearTimeout(timers.get(key))
    timers.delete(key)
    const end = continueReview(store).then((isUnfinished) => {
      running.delete(key)
      if (isUnfinished && !stop.signal.aborted) timers.set(key, setTimeout(launch, intervalMs, store).unref())
    })
    running.set(key, end)
  }

  /**
   * Returns whether to continue after the interval. The charge of a finished review is only read when a page asks for
   * it.
   */
  async function continueReview(store: ReviewStore) {
    try {
      const record = (await store.read()).at(-1)
      if (!record) return false
      const run: ReviewRun = {
        cloud,
        source,
        record,
        stop: stop.signal,
        async change(changes) {
          const next = { ...run.record, ...changes }
          await store.save(next)
          run.record = next
        }
      }
      await advanceReview(run)
      return isReviewRunning(run.record)
    } catch (error) {
      console.warn("A review could not go on", error)
      // If its account isn't signed in, the review waits until that account calls `restore`.
      return !isSignInError(error) || error.code === "locked"
    }
  }

  return {
    async start(input: WordReviewRequest) {
      const { documentID, accountID, requestID, goal, expectedUpdatedAt: sourceVersion } = input
      // `reviewBase` is undefined with the local services, which have no review product.
      if (!isValidRequest(input, source) || !reviewBase(cloud))
        throw new Error("请核对文稿版本、审稿目标及本次计费确认")
      await signedInUser(cloud, accountID, OTHER_USER)
      const store = storeOf(accountID, documentID)
      const { record, created } = await store.admit({
        requestID,
        ...store.scope,
        title: source.title,
        goal: goal.trim(),
        sourceVersion,
        phase: "preparing",
        createdAt: new Date().toISOString()
      })
      launch(store, created)
      return record
    },

    /** Returns the newest review of the document, and continues it if it is not finished. */
    async restore(documentID: string, accountID: string) {
      if (!isReviewID(documentID)) throw new Error("文稿编号无效")
      await signedInUser(cloud, accountID, OTHER_USER)
      const store = storeOf(accountID, documentID)
      const record = (await store.read()).at(-1) ?? null
      if (record && !isSettled(record) && !timers.has(store.key)) launch(store)
      return record
    },

    /** Stops all reviews at their next step, and waits for that. */
    async dispose() {
      stop.abort()
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
      await Promise.all(running.values())
    }
  }
}

export function createLatexManuscriptReviewService(cloud: Cloud, intervalMs = INTERVAL_MS) {
  const service = createWordReviewService(cloud, intervalMs, LATEX_SOURCE)
  return {
    ...service,
    async start({ projectID: documentID, path, expectedVersion, ...request }: LatexReviewRequest) {
      const isFile = typeof path === "string" && path !== "" && path.length <= MAX_PATH_LENGTH
      if (!isFile || !isPositiveInteger(expectedVersion)) throw new Error("请先保存当前文件，再提交审稿")
      return service.start({ ...request, documentID, expectedUpdatedAt: latexReviewVersion(path, expectedVersion) })
    }
  }
}

const isSettled = ({ phase, billing }: ManuscriptReviewRecord) =>
  phase === "failed" || (phase === "completed" && billing?.billing_status === "settled")

/** Validates the request, because it comes from a page. */
const isValidRequest = (input: WordReviewRequest, { maxVersionLength }: ReviewSource) =>
  input.confirmed === true &&
  isReviewID(input.documentID) &&
  typeof input.accountID === "string" &&
  isUUID(input.requestID) &&
  isText(input.goal, MAX_GOAL_LENGTH) &&
  isText(input.expectedUpdatedAt, maxVersionLength)

const isText = (value: unknown, maxLength: number) =>
  typeof value === "string" && value.trim() !== "" && value.length <= maxLength
