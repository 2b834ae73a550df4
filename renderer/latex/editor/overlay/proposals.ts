// Shows the agent's proposed edits. Typing only shifts their ranges; they are located again after a pause.

import {
  type ChangeDesc,
  type EditorState,
  type Extension,
  StateEffect,
  StateField,
  type Text,
  type Transaction
} from "@codemirror/state"
import { Decoration, type DecorationSet, EditorView, ViewPlugin } from "@codemirror/view"
import type { TextChange, TextRange } from "#common/latex/change.ts"
import { locateLatexReviews } from "#common/latex/locate.ts"
import { followRange } from "#common/latex/place.ts"
import { type LatexReviewOptions, LatexReviewWidget } from "#renderer/latex/editor/overlay/proposal-widget.tsx"
import { linesBetween } from "#renderer/latex/editor/text/line-endings.ts"
import { type LatexPendingEdit, RELOCATE_AFTER_MS } from "#renderer/latex/review/records.ts"

interface Entry extends TextRange {
  action: LatexPendingEdit
  /** Whether the text to replace can't be found with certainty. */
  conflict: boolean
  /** Whether it was ever found. If not, it is shown at the start of the file. */
  wasPlaced: boolean
}

interface Review {
  entries: readonly Entry[]
  options?: LatexReviewOptions
  decorations: DecorationSet
}

const focusedLine = Decoration.line({ class: "qv-tex-focused-line" })
const replacedText = Decoration.mark({ tagName: "del", class: "qv-tex-replaced" })

export const setLatexReview = StateEffect.define<LatexReviewOptions>()

export const latexReviewField = StateField.define<Review>({
  create: () => ({ entries: [], decorations: Decoration.none }),
  update(review, transaction) {
    const { docChanged, effects, newDoc } = transaction
    const newOptions = effects.findLast((effect) => effect.is(setLatexReview))?.value
    const options = newOptions ?? review.options
    if (!options || !(newOptions || (docChanged && review.entries.length > 0))) return review
    const moved = docChanged ? moveEntries(review.entries, transaction, options.busy) : review.entries
    const entries = newOptions ? locateEntries(newOptions, moved, newDoc) : moved
    return { entries, options, decorations: decorate(entries, options, newDoc) }
  },
  provide: (field) => EditorView.decorations.from(field, ({ decorations }) => decorations)
})

const relocateAfterPause = ViewPlugin.define((view) => {
  let timer: number | undefined
  function scheduleRelocation() {
    clearTimeout(timer)
    timer = setTimeout(relocate, RELOCATE_AFTER_MS)
  }
  function relocate() {
    const { options, entries } = view.state.field(latexReviewField)
    // Text in an IME composition is not final.
    if (view.composing) scheduleRelocation()
    else if (options && entries.length > 0) view.dispatch({ effects: setLatexReview.of(options) })
  }
  return { update: ({ docChanged }) => docChanged && scheduleRelocation(), destroy: () => clearTimeout(timer) }
})

export const latexProposals: Extension = [latexReviewField, relocateAfterPause]

export const isDeciding = (state: EditorState) => Boolean(state.field(latexReviewField).options?.busy)

/** Returns true for changes during a decision that lie within proposals: those are the accepted edits. */
export function isAcceptedEdit(state: EditorState, changes: ChangeDesc) {
  const { entries } = state.field(latexReviewField)
  let isProposed = isDeciding(state)
  changes.iterChangedRanges((from, to) => {
    isProposed &&= entries.some((entry) => entry.wasPlaced && entry.from <= from && to <= entry.to)
  })
  return isProposed
}

/** During a decision the text changes before the list of proposals does, which is no conflict. */
function moveEntries(entries: readonly Entry[], { startState, changes, newDoc }: Transaction, isDeciding: boolean) {
  const edit: TextChange[] = []
  changes.iterChanges((from, to, _from, _to, insert) => edit.push({ from, to, insert: insert.toString() }))
  const slice = (from: number, to: number) => newDoc.sliceString(from, to)
  return entries.map((entry): Entry => {
    const { action, wasPlaced, conflict } = entry
    if (!wasPlaced) return entry
    // The anchors in the list may predate the latest typing, so the current text is used.
    const place = { ...action, anchorBefore: startState.doc.sliceString(entry.from - 1, entry.from) }
    const range = followRange({ place }, entry, [edit], slice)
    const point = changes.mapPos(entry.from)
    if (!range) return { ...entry, from: point, to: point, conflict: conflict || !isDeciding }
    const isIntact = slice(range.from, range.to) === action.oldText
    return { ...entry, ...range, conflict: isDeciding || !action.oldText ? conflict : !isIntact }
  })
}

/**
 * The list may be older than the text, so a proposal that it can't locate keeps its last position. If its old text has
 * gone from there, it isn't searched elsewhere: another occurrence would be a different place.
 */
function locateEntries({ actions, busy }: LatexReviewOptions, before: readonly Entry[], text: Text): Entry[] {
  if (actions.length === 0) return []
  const ranges = locateLatexReviews(text.toString(), actions)
  const lastEntries = new Map(before.map((entry) => [entry.action.id, entry]))
  return actions.map((action, index) => {
    const range = ranges[index]
    const last = lastEntries.get(action.id)
    if (last?.action === action && (busy || !last.conflict)) return last
    const lastPlaced = last?.wasPlaced ? last : undefined
    const isOtherOccurrence = range && lastPlaced?.conflict && action.oldText !== "" && !isWithin(range, lastPlaced)
    if (range && !isOtherOccurrence) return { ...range, action, conflict: false, wasPlaced: true }
    return lastPlaced ? { ...lastPlaced, action } : { from: 0, to: 0, wasPlaced: false, action, conflict: true }
  })
}

const isWithin = (range: TextRange, outer: TextRange) => outer.from <= range.from && range.to <= outer.to

function decorate(entries: readonly Entry[], options: LatexReviewOptions, text: Text) {
  const ranges = entries.flatMap(({ action, from, to, conflict }) => [
    ...(action.id === options.focusID
      ? Array.from(linesBetween(text, from, to), (line) => focusedLine.range(line.from))
      : []),
    ...(!conflict && to > from ? [replacedText.range(from, to)] : []),
    Decoration.widget({ widget: new LatexReviewWidget(action, options, conflict), side: 1 }).range(to)
  ])
  return Decoration.set(ranges, true)
}
