/*
 * Renders the pending proposals as rows under their batch, along with the accept and reject
 * buttons that rows, batch headers and the review bar share. Data comes down from the review
 * controller: its batches fill the list, and each row gets a single edit. Clicks go back to the
 * same controller: a row selects its proposal, and a button hands over the ids of the edits it was
 * given. No state is kept here, so the view changes only when the controller or the language does.
 */
import { Index, Show } from "solid-js"
import type { ReviewAction } from "#common/latex/records.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import type { LatexReview } from "#renderer/latex/review/latex-review-controller.ts"
import { createsFile, type LatexPendingEdit } from "#renderer/latex/review/records.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/**
 * The outer key tells what a button decides about. It also picks the look of the accept button,
 * and whether a conflict disables it.
 */
const WORDING = {
  one: { accept: "quorvel.workspace.accept", reject: "quorvel.workspace.reject" },
  batch: { accept: "quorvel.review.acceptBatch", reject: "quorvel.review.rejectBatch" },
  all: { accept: "quorvel.review.acceptAll", reject: "quorvel.review.rejectAll" }
} as const

/** More than a row can show. */
const EXCERPT_UNITS = 300

/** All pending proposals of the project, grouped by batch. */
export function ProposalList(props: { id: string; review: LatexReview }) {
  // `Index` ties rows to positions, not to edits: when the first of three proposals is decided,
  // the first row shows the former second one and the last row goes. So a row must read its edit
  // through the props and not keep a copy. Batch buttons need several batches and several edits in
  // this one. Otherwise they would do the same as the buttons for all proposals, or as those of
  // the single row.
  const { t } = useLanguage()
  return (
    <div id={props.id} data-slot="review-list">
      <Index each={props.review.batches()}>
        {(batch) => (
          <section>
            <header>
              <h3 title={batch().rationale}>{batch().rationale || t("quorvel.review.bar")}</h3>
              <Show when={props.review.batches().length > 1 && batch().actions.length > 1}>
                <DecisionButtons review={props.review} edits={batch().actions} wording="batch" />
              </Show>
            </header>
            <ul>
              <Index each={batch().actions}>{(edit) => <ProposalRow review={props.review} edit={edit()} />}</Index>
            </ul>
          </section>
        )}
      </Index>
    </div>
  )
}

function ProposalRow(props: { review: LatexReview; edit: LatexPendingEdit }) {
  const { t } = useLanguage()
  // `|| undefined` leaves the attribute out of the other rows. The texts are cut to their first
  // 300 units, so a change further on isn't visible here, only after selecting the proposal. A new
  // file shows a label in place of its text.
  return (
    <li aria-current={props.edit.id === props.review.state.focusID || undefined}>
      <button
        type="button"
        data-slot="review-proposal"
        title={props.edit.rationale}
        onClick={() => void props.review.select(props.edit)}
      >
        <span data-slot="review-path" title={props.edit.path}>
          {getFilename(props.edit.path)}
        </span>
        <Show when={props.review.conflict(props.edit)}>
          <span data-slot="review-conflict">{t("quorvel.review.conflict")}</span>
        </Show>
        <Show when={!createsFile(props.edit)} fallback={<ins>{t("quorvel.review.newFile")}</ins>}>
          <del>{props.edit.oldText.slice(0, EXCERPT_UNITS)}</del>
          <ins>{props.edit.newText.slice(0, EXCERPT_UNITS)}</ins>
        </Show>
      </button>
      <DecisionButtons review={props.review} edits={[props.edit]} wording="one" />
    </li>
  )
}

/** Batches are decided by the ids of their edits, so that edits the agent has just added are not accepted unseen. */
export function DecisionButtons(props: {
  review: LatexReview
  /**
   * A single edit for a row or the preview, a batch's edits for its header, or the whole list for
   * the bar. The ids are read at the click, not when the buttons are created.
   */
  edits: readonly LatexPendingEdit[]
  wording: keyof typeof WORDING
}) {
  const { t } = useLanguage()
  const decide = (decision: ReviewAction) =>
    void props.review.review({ editIDs: props.edits.map(({ id }) => id) }, decision)
  // For several edits the button stays enabled, and the error explains the conflict.
  const isImpossible = () => props.wording === "one" && props.edits.some(props.review.conflict)
  // Without write access the buttons are missing, not just disabled. Rejecting stays possible for
  // an edit in conflict, so it can still be cleared from the list. While a decision runs, both
  // buttons are disabled wherever they appear for this review, because they read the same lock.
  return (
    <Show when={props.review.writable()}>
      <div data-slot="review-decisions">
        <Button
          variant={props.wording === "all" ? "outline-accent" : "ghost-accent"}
          size="compact"
          disabled={props.review.locked() || isImpossible()}
          onClick={() => decide("accept")}
        >
          {t(WORDING[props.wording].accept)}
        </Button>
        <Button variant="ghost" size="compact" disabled={props.review.locked()} onClick={() => decide("reject")}>
          {t(WORDING[props.wording].reject)}
        </Button>
      </div>
    </Show>
  )
}
