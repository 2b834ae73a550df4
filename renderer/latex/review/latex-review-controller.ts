// The review of the agent's proposed edits in one LaTeX tab: the list, the current proposal, and the decisions.

import { createComputed, createMemo, on } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { createDecisions } from "#renderer/latex/review/decisions.ts"
import {
  createReviewContext,
  IDLE,
  type ReviewedTab,
  type ReviewProps
} from "#renderer/latex/review/latex-review-context.ts"
import { createListing } from "#renderer/latex/review/listing.ts"
import { createConflicts } from "#renderer/latex/review/proposal-conflicts.ts"
import { createsFile, type LatexPendingEdit } from "#renderer/latex/review/records.ts"

export type LatexReview = ReturnType<typeof createLatexReview>

export function createLatexReview(props: ReviewProps, tab: ReviewedTab) {
  const context = createReviewContext(props, tab)
  const { state, set, scope, t } = context
  const listing = createListing(context)
  const { actions } = listing
  // Only these are searched for conflicts, so `conflict` is false for new files and for proposals
  // in files that aren't open.
  const currentActions = createMemo(() =>
    actions().filter((edit) => edit.path === tab.state.path && !createsFile(edit))
  )
  // Follows the list: once the proposal is gone, this is undefined and the preview closes,
  // whatever `previewID` says.
  const preview = createMemo(() => actions().find((edit) => edit.id === state.previewID && createsFile(edit)))
  const { findConflicts, conflict } = createConflicts(tab, currentActions)
  const decisions = createDecisions(context, listing, findConflicts)
  // Shared by `select` and `reload`, so the later call makes the earlier one stop at its next
  // check.
  const moves = createFreshness({ scope })
  const locked = () => state.busy || props.reviewing || props.deleting
  const leavePreview = () => set({ previewID: "" })

  // Also clears `busy`. Decisions still running for the old scope see that they are outdated and
  // don't write into the new state.
  createComputed(on(scope, () => set(IDLE)))
  // The preview would cover the file that the user has opened.
  createComputed(on(() => tab.state.path, leavePreview))

  async function select(edit: LatexPendingEdit) {
    if (locked()) return
    const isWanted = moves.supersede()
    // Emptied first, so that choosing the focused proposal again still changes the value, and no
    // proposal is focused before its file is open.
    set({ focusID: "" })
    // If unsaved text can't be saved, the selection ends here and the focus stays empty.
    if ((tab.dirty() && !(await tab.save())) || !isWanted()) return
    // A proposed new file isn't opened. Its id goes to the preview, and the tab's own file stays
    // open behind it.
    set({ previewID: createsFile(edit) ? edit.id : "" })
    if (!createsFile(edit) && edit.path !== tab.state.path) await tab.openFile(edit.path)
    if (!isWanted()) return
    if (tab.state.mode === "preview") tab.setState({ mode: "source" })
    set({ focusID: edit.id })
  }

  async function move(direction: -1 | 1) {
    // Searches the whole project's list, so a step can lead into another file. Without a focused
    // proposal the index is -1.
    const index = actions().findIndex(({ id }) => id === state.focusID)
    const edit = adjacentItem(actions(), index, direction)
    if (edit) await select(edit)
  }

  // Also stops a selection that is still under way. If saving fails, it ends with an error before
  // the file is opened again.
  async function reload() {
    const isWanted = moves.supersede()
    const isSaved = !tab.dirty() || (await tab.save())
    if (!isWanted()) return
    set({ error: isSaved ? "" : t("quorvel.review.saveFirst") })
    if (!isSaved) return
    await tab.openFile(tab.state.path)
    // Not forced, so no list is requested if the tab is hidden or a decision is running by now.
    if (isWanted()) await listing.refresh()
  }

  return {
    state,
    batches: listing.batches,
    actions,
    /** The proposals for the open file. */
    currentActions,
    preview,
    conflict,
    /** Whether selecting and deciding are disabled for now. */
    locked,
    select,
    move,
    leavePreview,
    refresh: listing.refresh,
    reload,
    ...decisions
  }
}
