// Changes of a text. Offsets are in UTF-16 units, as in the editor and the shared text.

export interface TextRange {
  from: number
  to: number
}

export interface TextChange extends TextRange {
  insert: string
}

interface DeltaStep {
  retain?: number | undefined
  delete?: number | undefined
  insert?: unknown
}

/**
 * Returns a change of only the part that differs, so that edits of others elsewhere survive. Undefined for equal texts.
 */
export function smallestChange(before: string, after: string): TextChange | undefined {
  if (before === after) return undefined
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before[head] === after[head]) head++
  // The shared text would store half a surrogate pair as U+FFFD.
  if (splitsSurrogatePair(before, head) || splitsSurrogatePair(after, head)) head--
  let tail = 0
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  if (splitsSurrogatePair(before, before.length - tail) || splitsSurrogatePair(after, after.length - tail)) tail--
  return { from: head, to: before.length - tail, insert: after.slice(head, after.length - tail) }
}

/** The changes must be sorted and must not overlap. Their offsets refer to the given text. */
export function applyChanges(text: string, changes: readonly TextChange[]) {
  const pieces = changes.map(({ from, insert }, index) => text.slice(changes[index - 1]?.to ?? 0, from) + insert)
  return pieces.join("") + text.slice(changes.at(-1)?.to ?? 0)
}

/** Combines two versions of a text. Returns undefined if both have changed the same place. */
export function mergeTexts(original: string, one: string, other: string) {
  const changes = [smallestChange(original, one), smallestChange(original, other)].filter(
    (change) => change !== undefined
  )
  const [first, second] = changes.toSorted((a, b) => a.from - b.from)
  if (!first) return original
  if (second && second.from <= first.to) return undefined
  return applyChanges(original, second ? [first, second] : [first])
}

/** Converts the delta that observers of a shared text receive. */
export function changesOfDelta(delta: readonly DeltaStep[]) {
  const changes: TextChange[] = []
  let position = 0
  for (const { retain = 0, delete: deleted = 0, insert } of delta) {
    position += retain
    if (retain > 0) continue
    // A deletion and an insertion at one position are merged into one change, so that a cursor after the old text stays
    // after the new text.
    let change = changes.at(-1)
    if (change?.to !== position) changes.push((change = { from: position, to: position, insert: "" }))
    if (typeof insert === "string") change.insert += insert
    change.to = position += deleted
  }
  return changes
}

/** Whether the offset lies between the halves of a surrogate pair. */
export const splitsSurrogatePair = (text: string, offset: number) => (text.codePointAt(offset - 1) ?? 0) > 0xffff
