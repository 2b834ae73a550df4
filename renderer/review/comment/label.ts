/*
 * Puts a selected range of lines into words, with separate texts for old and new lines.
 */
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

/** Names lines by the numbers that the viewer shows beside them. */
export function formatSelectedLineLabel({ start, end, side, endSide = side }: SelectedLineRange, t: Translator["t"]) {
  const label = (from: number, to: number, isOld: boolean) =>
    from === to
      ? t(isOld ? "ui.lineComment.oldLine" : "ui.lineComment.line", { line: from })
      : t(isOld ? "ui.lineComment.oldLines" : "ui.lineComment.lines", { from, to })
  // A selection made upwards is sorted here: start 9 and end 4 give 4 to 9. Across two sides the
  // order stays, since their numbers don't compare.
  if (side === endSide) return label(Math.min(start, end), Math.max(start, end), side === "deletions")
  return t("ui.lineComment.span", {
    from: label(start, start, side === "deletions"),
    to: label(end, end, endSide === "deletions")
  })
}
