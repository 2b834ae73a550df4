// Replaces a passage that the model has quoted, even if the quotation is slightly wrong.

import { Result, Schema } from "effect"
import { BlockAnchorReplacer, ContextAwareReplacer } from "#server/tool/edit/block-replacer.ts"
import {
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

export class ReplaceError extends Schema.TaggedError<ReplaceError>()("ReplaceError", { message: Schema.String }) {}

/** Tried from strict to loose. The first one with a match decides, even if its match is ambiguous. */
const sameWords: readonly Replacer[] = [
  SimpleReplacer,
  IndentationFlexibleReplacer,
  LineTrimmedReplacer,
  WhitespaceNormalizedReplacer,
  EscapeNormalizedReplacer,
  TrimmedBoundaryReplacer
]
const similarWords: readonly Replacer[] = [BlockAnchorReplacer, ContextAwareReplacer]

export function replace(
  text: string,
  oldString: string,
  newString: string,
  options: { readonly all?: boolean; readonly wordForWord?: boolean } = {}
): Result.Result<string, ReplaceError> {
  if (oldString === newString) return fail("No changes to apply: oldString and newString are identical.")
  if (oldString === "") {
    return fail(
      "oldString cannot be empty when editing an existing file. Provide the exact text to replace, or use write for an intentional full-file replacement."
    )
  }
  const file = toLines(text)
  const replacers = options.wordForWord === true ? sameWords : [...sameWords, ...similarWords]
  for (const replacer of oldString.trim() === "" ? [SimpleReplacer] : replacers) {
    const places = takeFirst(options.all === true ? Infinity : 2, replacer(file, { old: oldString, new: newString }))
    if (places.length === 0) continue
    if (places.some((place) => isDisproportionateMatch(text.slice(place.start, place.end), oldString))) {
      return fail(
        "Refusing replacement because the matched span is much larger than oldString. Re-read the file and provide the full exact oldString for the intended replacement."
      )
    }
    if (places.length > 1 && options.all !== true) {
      return fail("Found multiple matches for oldString. Provide more surrounding context to make the match unique.")
    }
    return Result.succeed(replacePlaces(text, places))
  }
  return fail(
    "Could not find oldString in the file. It must match exactly, including whitespace, indentation, and line endings."
  )
}

function takeFirst<Item>(count: number, items: Iterable<Item>) {
  const taken: Item[] = []
  for (const item of items) if (taken.push(item) >= count) break
  return taken
}

const fail = (message: string) => Result.fail(new ReplaceError({ message }))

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
