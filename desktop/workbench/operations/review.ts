// The handlers for requests about manuscript reviews.

import type { REVIEW_REQUESTS, ReviewSection } from "#common/bridge/review.ts"
import type { CapabilityName } from "#common/cloud/capabilities.ts"
import type { LatexReviewRequest, WordReviewRequest } from "#common/cloud/review.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { reviewBase } from "#desktop/cloud/review/product.ts"
import { createLatexManuscriptReviewService, createWordReviewService } from "#desktop/cloud/review/service.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { failure, runAsAccount, type SignedIn } from "#desktop/workbench/run-as-account.ts"

interface ReviewRuntime extends SignedIn {
  client: QuorvelClient
}

/**
 * Just the one method that is used, so a plain EventEmitter can stand for the app in tests.
 */
interface App {
  once(event: "will-quit", listener: () => void): unknown
}

/**
 * The section name comes from a page and isn't checked before the lookup. A Map gives undefined
 * for an unknown name, including names that objects inherit.
 */
const SECTIONS: ReadonlyMap<ReviewSection, CapabilityName> = new Map([
  ["references", "orrinford.references"],
  ["language", "orrinford.language_results"],
  ["literature", "orrinford.literature_results"],
  ["reviewers", "orrinford.reviewer_results"],
  ["journals", "orrinford.journal_suggestions"],
  ["comparison", "orrinford.journal_comparison"]
])

/**
 * The handlers exist before the runtime is ready, and wait for it when called. Starting a review
 * and reading its record go through the shared services, tied to the account ID that the page
 * sent. Task, submit and section requests go straight to a capability, for whichever user is
 * signed in.
 */
export function reviewOperations(pendingRuntime: Promise<ReviewRuntime>, app: App) {
  let reviews: ReturnType<typeof createDesktopWordReview> | undefined
  const getReviews = async () => {
    const runtime = await pendingRuntime
    // The services are created on first use and then shared. The await comes before this line, so
    // two early calls can't both find `reviews` unset; a second set would also add a second quit
    // listener.
    return (reviews ??= createDesktopWordReview(runtime, app))
  }

  // Reduces the reasons for a failure: an unconfirmed sign-in becomes "login", and a failed call
  // "unavailable".
  const call = async (name: CapabilityName, parameters: object) => {
    const runtime = await pendingRuntime
    return runAsAccount(runtime, ({ userID }) => runtime.client.ecosystem(name, parameters, { userID }), {
      unconfirmed: () => "login",
      failed: () => "unavailable"
    })
  }

  return {
    "quorvel.review.fromWord": async (_, review) => (await getReviews()).fromWord(review),
    "quorvel.review.fromLatex": async (_, review) => (await getReviews()).fromLatex(review),
    "quorvel.review.wordRecord": async (_, documentID, accountID) =>
      (await getReviews()).wordRecord(documentID, accountID),
    "quorvel.review.latexRecord": async (_, projectID, accountID) =>
      (await getReviews()).latexRecord(projectID, accountID),

    "quorvel.review.task": (_, task_id) => call("orrinford.review_task", { task_id }),
    "quorvel.review.submit": (_, project_id) => call("orrinford.evaluate", { project_id }),
    "quorvel.review.section": (_, project_id, section) => {
      const name = SECTIONS.get(section)
      return name ? call(name, { project_id }) : failure("unavailable")
    }
  } satisfies Pick<Handlers, keyof typeof REVIEW_REQUESTS>
}

/**
 * Builds both review services once, for the life of the app, and wraps their methods with the
 * account check.
 */
function createDesktopWordReview(runtime: ReviewRuntime, app: App) {
  const word = createWordReviewService(runtime.client)
  const latex = createLatexManuscriptReviewService(runtime.client)
  // Nothing waits for the disposal, since the event handler can't hold up the quit by returning a
  // promise.
  app.once("will-quit", () => void Promise.all([word.dispose(), latex.dispose()]))
  // Read once, when the services are created. Without a base, starting a review is refused before
  // the account is even checked, while the records can still be read.
  const isConfigured = reviewBase(runtime.client) !== undefined
  // Passing the page's user as `expected` makes a request from a page of another account end as
  // "account-changed" instead of running for the present user.
  const runAs = <Value>(userID: string, work: () => Promise<Value>) =>
    runAsAccount(runtime, work, { expected: { userID } })

  return {
    fromWord: (review: WordReviewRequest) =>
      isConfigured ? runAs(review.accountID, () => word.start(review)) : failure("unconfigured"),
    fromLatex: (review: LatexReviewRequest) =>
      isConfigured ? runAs(review.accountID, () => latex.start(review)) : failure("unconfigured"),
    wordRecord: (documentID: string, accountID: string) => runAs(accountID, () => word.restore(documentID, accountID)),
    latexRecord: (projectID: string, accountID: string) => runAs(accountID, () => latex.restore(projectID, accountID))
  }
}
