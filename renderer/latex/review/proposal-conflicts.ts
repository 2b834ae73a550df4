// Finds the proposed edits that no longer fit the text, because the user has changed what they replace.

import { createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { smallestChange } from "#common/latex/change.ts"
import { findPlaces, locateLatexReviews } from "#common/latex/locate.ts"
import { followEdits } from "#common/latex/place.ts"
import type { ReviewedTab } from "#renderer/latex/review/latex-review-context.ts"
import { type LatexPendingEdit, RELOCATE_AFTER_MS } from "#renderer/latex/review/records.ts"

/** A text, and the proposals with their places in it. */
interface PlacedProposals {
  readonly text: string
  readonly proposals: readonly LatexPendingEdit[]
}

/** `conflict` is for views, and is updated only after a pause in typing. `findConflicts` looks at the current text. */
export function createConflicts({ state }: ReviewedTab, listed: () => readonly LatexPendingEdit[]) {
  const [pauseCount, setPauseCount] = createSignal(0)
  createEffect(
    on(
      () => state.content,
      () => {
        if (listed().length === 0) return
        const timer = setTimeout(() => setPauseCount((count) => count + 1), RELOCATE_AFTER_MS)
        onCleanup(() => clearTimeout(timer))
      }
    )
  )
  const placed = createMemo(
    (last: PlacedProposals) => {
      pauseCount()
      const proposals = listed()
      const text = untrack(() => state.content)
      return state.loading ? last : placeProposals(proposals, text, last)
    },
    { text: "", proposals: [] }
  )
  const conflicts = createMemo(() => (state.loading ? new Set<string>() : conflictsIn(placed())))

  return {
    findConflicts: () =>
      state.loading ? new Set<string>() : conflictsIn(placeProposals(listed(), state.content, placed())),
    conflict: (edit: LatexPendingEdit) => conflicts().has(edit.id)
  }
}

/** The list doesn't know the latest typing. Where it is wrong, the last known places are followed through the typing. */
function placeProposals(listed: readonly LatexPendingEdit[], text: string, last: PlacedProposals): PlacedProposals {
  const ranges = findPlaces(text, listed)
  const followed = followTyping(last, text)
  const proposals = listed.map((edit, index) => {
    const range = ranges[index]
    const isWhereListed = range && text.slice(range.from, range.to) === edit.oldText
    return isWhereListed ? edit : { ...edit, ...followed.get(edit.id) }
  })
  return { text, proposals }
}

/** Returns the new places by the id of the proposal. */
function followTyping({ text: before, proposals }: PlacedProposals, text: string) {
  const change = smallestChange(before, text)
  const pending = proposals.map((place) => ({ place }))
  const places = change ? followEdits(pending, before, text, [[change]]) : proposals
  return new Map(proposals.map(({ id }, index) => [id, places[index]]))
}

/** Returns the ids of the proposals whose old text isn't in their place. */
function conflictsIn({ text, proposals }: PlacedProposals) {
  const ranges = locateLatexReviews(text, proposals)
  return new Set(proposals.filter((_, index) => !ranges[index]).map(({ id }) => id))
}
