/**
 * Adds up added and deleted lines and turns the totals into five colored bars. Missing counts are
 * taken as 0, and a single record is treated like a list of one.
 */
interface Counts {
  additions?: number | undefined
  deletions?: number | undefined
}

/** The counts of a list are added up. */
export type ChangeCounts = Counts | readonly Counts[]
export type Bar = "added" | "deleted" | "neutral"

const BARS = 5

export function sumChanges(changes: ChangeCounts) {
  const sum = (name: keyof Counts) => [changes].flat().reduce((total, counts) => total + (counts[name] ?? 0), 0)
  return { additions: sum("additions"), deletions: sum("deletions") }
}

/** Returns five bars that show both the size of a change and its balance. */
export function changeBars(changes: ChangeCounts): Bar[] {
  const { additions, deletions } = sumChanges(changes)
  const [added, deleted] = coloredBars(additions, deletions)
  return Array.from({ length: BARS }, (_, at) => (at < added ? "added" : at < added + deleted ? "deleted" : "neutral"))
}

function coloredBars(additions: number, deletions: number): [added: number, deleted: number] {
  const total = additions + deletions
  if (total < BARS) return [Math.sign(additions), Math.sign(deletions)]
  const ratio = Math.max(additions, deletions) / Math.min(additions, deletions)
  // One bar stays neutral unless the change has 20 lines or more and one side is at least four
  // times the other.
  const room = total < 20 || ratio < 4 ? BARS - 1 : BARS
  const share = (count: number) =>
    Math.min(Math.max(Math.sign(count), Math.round((count / total) * room)), count <= 5 ? 1 : count <= 10 ? 2 : BARS)
  const added = share(additions)
  const deleted = share(deletions)
  // Rounding can exceed the room, and then the larger side gives way: +15 −2 has room for 4 and
  // shares of 4 and 1, so it becomes 3 and 1.
  if (added + deleted <= room) return [added, deleted]
  return additions > deletions ? [room - deleted, deleted] : [added, room - added]
}
