// Changes of a text, in UTF-16 offsets: the unit of the editor and of the shared text.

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

/** Touches only the differing middle, so that what others type elsewhere survives. Nothing for equal texts. */
export function smallestChange(before: string, after: string): TextChange | undefined {
  if (before === after) return undefined
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before[head] === after[head]) head++
  // The shared text stores half a surrogate pair as U+FFFD.
  if (splitsPair(before, head) || splitsPair(after, head)) head--
  let tail = 0
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  if (splitsPair(before, before.length - tail) || splitsPair(after, after.length - tail)) tail--
  return { from: head, to: before.length - tail, insert: after.slice(head, after.length - tail) }
}

/** The changes are in order, do not overlap, and all count in the text as it is given. */
export function applyChanges(text: string, changes: readonly TextChange[]) {
  const pieces = changes.map(({ from, insert }, index) => text.slice(changes[index - 1]?.to ?? 0, from) + insert)
  return pieces.join("") + text.slice(changes.at(-1)?.to ?? 0)
}

/** The changes in a list of steps through the text, as the observers of a shared text get it. */
export function changesOfDelta(delta: readonly DeltaStep[]) {
  const changes: TextChange[] = []
  let position = 0
  for (const { retain = 0, delete: deleted = 0, insert } of delta) {
    position += retain
    if (retain > 0) continue
    // A deletion and an insertion in one place are one change: a cursor behind the old text is then behind the new one.
    let change = changes.at(-1)
    if (change?.to !== position) changes.push((change = { from: position, to: position, insert: "" }))
    if (typeof insert === "string") change.insert += insert
    change.to = position += deleted
  }
  return changes
}

/** Whether the offset lies between the halves of a surrogate pair. */
export const splitsPair = (text: string, offset: number) => (text.codePointAt(offset - 1) ?? 0) > 0xffff
