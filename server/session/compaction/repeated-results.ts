// Shortens the tool results of a conversation that is to be summarised, where a later result says the same.

import { recordOf } from "#common/json.ts"

/** Returns the text of a tool's result as the summary's writer gets it. */
export type ResultFilter = (tool: string, input: unknown, text: string) => string

/**
 * Returns a filter for all results, newest first. It leaves out what it has returned before for the same file or the same
 * call, so that the newest version of a text is complete.
 */
export function makeRepetitionFilter(): ResultFilter {
  const shown = new Map<string, Set<string>>()
  return (tool, input, text) => {
    // Only a number tells which line it is. Without them, equal rows of a table may be from different parts of it.
    const isNumbered = tool === "read" && /^\d+: /.test(text)
    const separator = isNumbered ? "\n" : "\n\n"
    const { offset: _offset, limit: _limit, ...file } = recordOf(input)
    const key = JSON.stringify([tool, isNumbered ? file : input])
    const known = shown.get(key) ?? new Set()
    const pieces = text.split(separator)
    const others = pieces.filter((piece) => !known.has(contentOf(piece)))
    shown.set(key, new Set([...known, ...others.map(contentOf)]))
    const shorter = [...others, "[What is missing here is in a later result]"].join(separator)
    return shorter.length < text.length ? shorter : text
  }
}

/** Converts the newest item first, as a `ResultFilter` needs it. */
export const mapNewestFirst = <A, B>(items: readonly A[], convert: (item: A) => B): readonly B[] =>
  items
    .toReversed()
    .map((item) => convert(item))
    .toReversed()

/** In characters. So long a line is the same one under any number: edits above it change that. */
const minUniqueLength = 40

function contentOf(line: string) {
  const content = line.replace(/^\d+: /, "")
  return content === "" || content.length >= minUniqueLength ? content : line
}
