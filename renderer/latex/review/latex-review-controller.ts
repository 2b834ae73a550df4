// The review of the agent's proposed edits in one LaTeX tab: the list, the current proposal, and the decisions.

import { createComputed, createEffect, createMemo, createSignal, on, onCleanup } from "solid-js"
import { smallestChange } from "#common/latex/change.ts"
import { findPlaces, locateLatexReviews } from "#common/latex/locate.ts"
import { followEdits } from "#common/latex/place.ts"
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
import { createsFile, type LatexPendingEdit, RELOCATE_AFTER_MS } from "#renderer/latex/review/records.ts"

export type LatexReview = ReturnType<typeof createLatexReview>

export function createLatexReview(props: ReviewProps, tab: ReviewedTab) {
  const context = createReviewContext(props, tab)
  const { state, set, scope, t } = context
  const listing = createListing(context)
  const { actions } = listing
  const currentActions = createMemo(() =>
    actions().filter((edit) => edit.path === tab.state.path && !createsFile(edit))
  )
  const preview = createMemo(() => actions().find((edit) => edit.id === state.previewID && createsFile(edit)))
  const { findConflicts, conflict } = createConflicts(tab, currentActions)
  const decisions = createDecisions(context, listing, findConflicts)
  const moves = createFreshness({ scope })
  const locked = () => state.busy || props.reviewing || props.deleting
  const leavePreview = () => set({ previewID: "" })

  createComputed(on(scope, () => set(IDLE)))
  // The preview would cover the file that the user has opened.
  createComputed(on(() => tab.state.path, leavePreview))

  async function select(edit: LatexPendingEdit) {
    if (locked()) return
    const isWanted = moves.supersede()
    set({ focusID: "" })
    if ((tab.dirty() && !(await tab.save())) || !isWanted()) return
    set({ previewID: createsFile(edit) ? edit.id : "" })
    if (!createsFile(edit) && edit.path !== tab.state.path) await tab.openFile(edit.path)
    if (!isWanted()) return
    if (tab.state.mode === "preview") tab.setState({ mode: "source" })
    set({ focusID: edit.id })
  }

  async function move(direction: -1 | 1) {
    const index = actions().findIndex(({ id }) => id === state.focusID)
    const edit = adjacentItem(actions(), index, direction)
    if (edit) await select(edit)
  }

  async function reload() {
    const isWanted = moves.supersede()
    const isSaved = !tab.dirty() || (await tab.save())
    if (!isWanted()) return
    set({ error: isSaved ? "" : t("quorvel.review.saveFirst") })
    if (!isSaved) return
    await tab.openFile(tab.state.path)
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

/** `conflict` is for views, and is updated only after a pause in typing. */
function createConflicts({ state }: ReviewedTab, edits: () => readonly LatexPendingEdit[]) {
  /** The proposals at their positions in the last examined text. The list doesn't include the latest typing. */
  let last: { text: string; edits: readonly LatexPendingEdit[] } = { text: "", edits: [] }

  function findConflicts() {
    if (state.loading) return new Set<string>()
    const text = state.content
    const change = smallestChange(last.text, text)
    const pending = last.edits.map((place) => ({ place }))
    const followed = change ? followEdits(pending, last.text, text, [[change]]) : last.edits
    const listedRanges = findPlaces(text, edits())
    const places = edits().map((edit, index) => {
      const range = listedRanges[index]
      const lastIndex = last.edits.findIndex(({ id }) => id === edit.id)
      const isListed = range && text.slice(range.from, range.to) === edit.oldText
      return { ...edit, ...(!isListed && followed[lastIndex]) }
    })
    last = { text, edits: places }
    const ranges = locateLatexReviews(text, places)
    return new Set(places.flatMap(({ id }, index) => (ranges[index] ? [] : [id])))
  }

  const [pauseCount, setPauseCount] = createSignal(0)
  createEffect(
    on(
      () => state.content,
      () => {
        if (edits().length === 0) return
        const timer = setTimeout(() => setPauseCount((count) => count + 1), RELOCATE_AFTER_MS)
        onCleanup(() => clearTimeout(timer))
      }
    )
  )
  const conflicts = createMemo(on([edits, pauseCount, () => state.loading], findConflicts))

  return { findConflicts, conflict: (edit: LatexPendingEdit) => conflicts().has(edit.id) }
}
