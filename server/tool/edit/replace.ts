// Replaces a passage that the model has quoted, even if the quotation is slightly wrong.

import { Iterable, Result } from "effect"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { BlockAnchorReplacer, ContextAwareReplacer } from "#server/tool/edit/block-replacer.ts"
import { keepFileMarks } from "#server/tool/edit/keep-file-marks.ts"
import { plainWithOffsets, withPlainMarks } from "#server/tool/edit/marks.ts"
import {
  type Edit,
  EscapeNormalizedReplacer,
  IndentationFlexibleReplacer,
  LineTrimmedReplacer,
  type Place,
  type Replacer,
  SimpleReplacer,
  toLines,
  TrimmedBoundaryReplacer,
  WhitespaceNormalizedReplacer
} from "#server/tool/edit/replacer.ts"

/** Tried from strict to loose. The first one with a match decides, even if its match is ambiguous. */
const sameWordReplacers: readonly Replacer[] = [
  SimpleReplacer,
  IndentationFlexibleReplacer,
  LineTrimmedReplacer,
  WhitespaceNormalizedReplacer,
  EscapeNormalizedReplacer,
  TrimmedBoundaryReplacer
]
const similarWordReplacers: readonly Replacer[] = [BlockAnchorReplacer, ContextAwareReplacer]

export function replace(
  text: string,
  oldString: string,
  newString: string,
  options: { readonly all?: boolean } = {}
): Result.Result<string, ToolCallError> {
  if (oldString === newString) return fail("unchanged", "No changes to apply: oldString and newString are identical.")
  if (oldString === "") {
    return fail(
      "invalid",
      "oldString cannot be empty when editing an existing file. Provide the exact text to replace, or use write for an intentional full-file replacement."
    )
  }
  for (const found of findMatches(text, { old: oldString, new: newString })) {
    const places = takeFirst(options.all === true ? Infinity : 2, found)
    if (places.length === 0) continue
    if (places.some((place) => isDisproportionateMatch(text.slice(place.start, place.end), oldString))) {
      return fail(
        "noMatch",
        "Refusing replacement because the matched span is much larger than oldString. Re-read the file and provide the full exact oldString for the intended replacement."
      )
    }
    if (places.length > 1 && options.all !== true) {
      return fail(
        "ambiguous",
        "Found multiple matches for oldString. Provide more surrounding context to make the match unique."
      )
    }
    const misquoted = places.find((place) => place.misquoted !== undefined)?.misquoted
    if (misquoted !== undefined) {
      return fail(
        "noMatch",
        `Refusing replacement because oldString misquotes text that it would change. The file has:\n${misquoted}`
      )
    }
    return Result.succeed(replacePlaces(text, places))
  }
  return fail(
    "noMatch",
    "Could not find oldString in the file. It must match exactly, including whitespace, indentation, and line endings."
  )
}

/** Yields the matches of each replacer, first without and then with regard to marks such as “ and ". */
const findMatches = function* (text: string, edit: Edit): Generator<Iterable<Place>> {
  const file = toLines(text)
  if (edit.old.trim() === "") return yield SimpleReplacer(file, edit)
  const keepMarks = (place: Place) => ({
    ...place,
    text: keepFileMarks(text.slice(place.start, place.end), edit.old, place.text)
  })
  for (const replacer of sameWordReplacers) yield Iterable.map(replacer(file, edit), keepMarks)

  const { plain, originalOffset } = plainWithOffsets(text)
  const plainFile = toLines(plain)
  const plainEdit = { ...edit, old: withPlainMarks(edit.old) }
  const toFilePlace = (place: Place) => ({
    ...place,
    start: originalOffset(place.start),
    end: originalOffset(place.end)
  })
  const hasMarks = plain !== text || plainEdit.old !== edit.old
  for (const replacer of hasMarks ? sameWordReplacers : []) {
    yield Iterable.map(replacer(plainFile, plainEdit), (place) => keepMarks(toFilePlace(place)))
  }
  for (const replacer of similarWordReplacers) yield replacer(file, edit)
}

function takeFirst<Item>(count: number, items: Iterable<Item>) {
  const taken: Item[] = []
  for (const item of items) if (taken.push(item) >= count) break
  return taken
}

const fail = (reason: ToolFailureReason, message: string) => Result.fail(new ToolCallError({ reason, message }))

function isDisproportionateMatch(match: string, oldString: string) {
  const lines = countLines(oldString)
  if (countLines(match) >= Math.max(lines + 3, 2 * lines)) return true
  const length = oldString.trim().length
  return lines > 1 && match.trim().length > Math.max(length + 500, 4 * length)
}

const countLines = (text: string) => text.split("\n").length

/** If places overlap, only the first is replaced. */
function replacePlaces(text: string, places: readonly Place[]) {
  let result = ""
  let end = 0
  for (const place of places) {
    if (place.start < end) continue
    result += text.slice(end, place.start) + place.text
    end = place.end
  }
  return result + text.slice(end)
}
