/*
 * Brings the comment marks of the drawn rows in line with the given ranges. Each call starts
 * afresh: it translates the ranges to row indexes, removes the old marks and sets new ones, so it
 * can be repeated whenever rows are replaced.
 */
import { indexOfRow } from "#renderer/review/file/code/code-rows.ts"
import type { CodeView } from "#renderer/review/file/code/code-view.ts"
import { rowsOfRange } from "#renderer/review/file/selection/range.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

const MARK = "data-comment-selected"

/** Marks the drawn rows of the commented lines, their numbers and the annotations below them. */
export function markCommentedLines(view: CodeView, ranges: readonly SelectedLineRange[]) {
  const root = view.root()
  const spans = ranges.flatMap((range) => rowsOfRange(range, view.rowIndex) ?? [])
  // This comes before the early return, so that an empty list still clears the old marks.
  for (const marked of root?.querySelectorAll(`[${MARK}]`) ?? []) marked.removeAttribute(MARK)
  if (!root || spans.length === 0) return
  for (const row of root.querySelectorAll<HTMLElement>("[data-line-index]")) {
    const index = indexOfRow(row, view.split)
    // A span may run backwards: one from 7 to 4 marks the rows 4 to 7.
    if (!spans.some(({ start, end }) => index >= Math.min(start, end) && index <= Math.max(start, end))) continue
    row.setAttribute(MARK, "")
    const below = row.nextElementSibling
    if (below?.matches('[data-line-annotation], [data-gutter-buffer="annotation"]')) below.setAttribute(MARK, "")
  }
}
