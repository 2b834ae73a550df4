// Accepts and rejects proposed edits, and starts the compile that may follow.

import { createComputed, on } from "solid-js"
import type { DesktopFailureCode } from "#common/bridge/result.ts"
import type { EditSelection, ReviewAction } from "#common/latex/records.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createCompilePlan } from "#renderer/latex/review/compile-plan.ts"
import { useLatexReviewCoordinator } from "#renderer/latex/review/coordinator.ts"
import type { ReviewContext } from "#renderer/latex/review/latex-review-context.ts"
import type { Listing } from "#renderer/latex/review/listing.ts"
import { createsFile, type LatexPendingEdit, type LatexReviewOutcome } from "#renderer/latex/review/records.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

/** With these error codes it is certain that nothing was decided. */
const REFUSALS: { [code in DesktopFailureCode]?: "quorvel.review.saveFirst" | "quorvel.latex.diskFull" } = {
  locked: "quorvel.review.saveFirst",
  "disk-full": "quorvel.latex.diskFull"
}

export function createDecisions(
  { props, tab, state, set, scope, t }: ReviewContext,
  listing: Listing,
  findConflicts: () => ReadonlySet<string>
) {
  const coordinator = useLatexReviewCoordinator()
  const decisions = createFreshness({ scope })
  let planCompile = createCompilePlan()
  // Another project or account starts with an empty plan, so batches that were still waiting can't
  // start a compile there.
  createComputed(on(scope, () => (planCompile = createCompilePlan())))
  const writable = () => tab.writable() && !props.deleting

  // Does nothing if no listed edit matches the selection. An accepted selection goes through as a
  // whole or not at all: if one of three edits is in conflict, none is sent. Rejecting isn't held
  // up by conflicts.
  async function review(selection: EditSelection, decision: ReviewAction) {
    if (!writable() || state.busy || props.reviewing) return
    // Looked up before the request, because the decided edits have left the list by the time
    // `decide` searches for a created file and plans the compile.
    const chosen = listing
      .actions()
      .filter(({ id, batchID }) =>
        "batchID" in selection ? batchID === selection.batchID : selection.editIDs.includes(id)
      )
    if (chosen.length === 0) return
    // Checks the text as it is now. The flag shown in the views lags behind typing and could miss
    // a fresh conflict.
    const conflicts = findConflicts()
    if (decision === "accept" && chosen.some(({ id }) => conflicts.has(id)))
      return set({ error: t("quorvel.review.conflictRefused") })

    const isCurrent = decisions.supersede()
    // While `busy` is set, the listing ignores its own polls and notices, so only a forced refresh
    // gets through.
    set({ busy: true, error: "" })
    listing.cancelRefresh()
    try {
      await decide(selection, decision, chosen, isCurrent)
    } catch (error) {
      logFailure("decide on proposed edits")(error)
      // The error may come from a step before or after the edits were decided, so the message
      // leaves the result open.
      if (isCurrent()) set({ error: t("quorvel.pending.reviewUnconfirmed") })
    } finally {
      // An outdated run leaves the flag alone: a change of project or account has already reset
      // it, and it may belong to a newer decision by now.
      if (isCurrent()) set({ busy: false })
    }
  }

  async function decide(
    selection: EditSelection,
    decision: ReviewAction,
    chosen: readonly LatexPendingEdit[],
    isCurrent: () => boolean
  ) {
    // Read before anything is awaited, so the request and the event name the project in which the
    // user decided, even if the tab shows another one later.
    const { projectID } = tab.state
    const { accountID = "" } = props
    // The callback runs after the tabs were prepared, which can take a while. If the project or
    // account has changed by then, no request is sent.
    const answer = await coordinator.run(projectID, decision, async () =>
      isCurrent()
        ? props.bridge.latex.reviewEdits(projectID, selection, decision, accountID)
        : { ok: false, code: "account-changed" }
    )
    if (!isCurrent()) return
    if (!answer.ok) return set({ error: t(REFUSALS[answer.code] ?? "quorvel.pending.reviewUnconfirmed") })

    const outcome = answer.value
    // Takes the decided edits away at once, without waiting for the new list. Edits that the
    // outcome names in neither group stay.
    listing.remove([...outcome.accepted, ...outcome.rejected])
    const isListed = await listing.refresh(true)
    if (!isCurrent()) return
    set({ error: describeFailure(outcome, isListed) })
    sendEvent("quorvel:latex-review-resolved", { projectID, accountID })

    // If several new files were accepted, only the first in list order is opened.
    const created = chosen.find((edit) => createsFile(edit) && outcome.accepted.includes(edit.id))
    if (created) {
      set({ previewID: "" })
      await tab.openFile(created.path)
    }
    // Without a fresh list, a native batch can't be shown to be complete and goes on waiting.
    // Example: of edits A and B in such a batch, A is accepted with a compile requested, and
    // nothing happens while B is listed. Rejecting B then compiles with the main file remembered
    // from A.
    const compile = isCurrent() && planCompile(chosen, outcome, isListed ? listing.actions() : undefined)
    // Not awaited, so `busy` ends without waiting for the compile.
    if (compile) void tab.compilation.compileReviewed(compile.mainFile ?? tab.state.project?.mainFile)
  }

  // An empty result means success. Even without errors, a failed refresh or an outcome that
  // decided nothing is reported as a sync failure. Equal reasons are named once: two stale edits
  // with the same reason give one entry.
  function describeFailure({ errors, stale, accepted, rejected }: LatexReviewOutcome, isListed: boolean) {
    if (errors.includes("sync")) return t("quorvel.pending.syncFailed")
    if (errors.length > 0 || stale.length > 0) {
      const reasons = new Set(stale.map(({ reason }) => translateMessage(t, reason)).filter(Boolean))
      return t("quorvel.review.partialReason", { reason: [...reasons].join("；") || t("quorvel.pending.partial") })
    }
    return isListed && accepted.length + rejected.length > 0 ? "" : t("quorvel.pending.syncFailed")
  }

  // Covers the proposals for all files of the project, as listed at the time of the call.
  const reviewAll = (decision: ReviewAction) => review({ editIDs: listing.actions().map(({ id }) => id) }, decision)

  return { review, reviewAll, writable }
}
