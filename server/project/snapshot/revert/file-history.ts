// What has happened to one file while tools worked, and which part of that a revert takes back.

import type { Change } from "#server/project/git/diff.ts"

type Content = Change["after"]

export interface HistoryStep {
  readonly before: Content
  readonly after: Content
  /** "agent": a file tool of this turn. "others": an edit that is known not to be. "unknown": a command, or the user. */
  readonly author: "agent" | "others" | "unknown"
}

interface ReportedEdit {
  readonly before: Content
  readonly after: Content
  /** Whether a file tool of this turn has made it. */
  readonly isOwn: boolean
}

interface Rest {
  /** Whether changes of unknown authors are taken back too. */
  readonly includesRest: boolean
  /** Whether others have changed the file since, so that its last change is unknown. */
  readonly isChangedSince: boolean
}

/** Returns every change between two snapshots, one after the other. Those between two reported edits are "unknown". */
export function historyOf(
  { before: first, after: last }: Pick<Change, "before" | "after">,
  edits: readonly ReportedEdit[],
  isChangedSince: boolean
): readonly HistoryStep[] {
  const history: HistoryStep[] = []
  let current = first
  for (const { before, after, isOwn } of withoutLater(inOrder(edits, first), last)) {
    history.push({ before: current, after: before, author: "unknown" })
    history.push({ before, after, author: isOwn ? "agent" : "others" })
    current = after
  }
  return [...history, { before: current, after: isChangedSince ? current : last, author: "unknown" }]
}

/** An edit is reported a moment after it was made. Meanwhile, a later version may have been noted. */
function inOrder(edits: readonly ReportedEdit[], first: Content) {
  const ordered: ReportedEdit[] = []
  const rest = [...edits]
  while (rest.length > 0) {
    const current = ordered.at(-1)?.after ?? first
    const isNext = hasChanged(rest[0]!) || rest[0]!.before.id === current.id
    const next = isNext ? 0 : rest.findIndex((edit) => hasChanged(edit) && edit.before.id === current.id)
    ordered.push(...rest.splice(Math.max(next, 0), 1))
  }
  return ordered
}

/** Leaves out what others have made of the last content: that came after the snapshot. */
function withoutLater(edits: readonly ReportedEdit[], last: Content) {
  const lastOwn = edits.findLastIndex(({ isOwn }) => isOwn)
  const firstLater = edits.findIndex(({ before }, index) => index > lastOwn && before.id === last.id)
  return firstLater < 0 ? edits : edits.slice(0, firstLater)
}

/**
 * Returns the steps that a revert takes back. The first one may change nothing: it only tells the revert which version to
 * keep.
 */
export function revertedSteps(
  history: readonly HistoryStep[],
  { includesRest, isChangedSince }: Rest
): readonly HistoryStep[] {
  const isEditedByAgent = history.some(({ author }) => author === "agent")
  const steps = history.filter(({ author }, index) => {
    if (author !== "unknown") return author === "agent"
    // Among the agent's edits, other changes stay in the text, since they may be the user's. If a version was noted before
    // such a change, a command may have replaced it.
    const isNoted = index > 0 && !hasChanged(history[index - 1]!)
    return includesRest && (!isEditedByAgent || isNoted)
  })
  const firstVersion = history[0]!.before
  const keepFirstVersion: HistoryStep = { before: firstVersion, after: firstVersion, author: "unknown" }

  const firstChange = steps.findIndex(hasChanged)
  if (firstChange < 0) {
    if (!isChangedSince) return []
    // The command may have changed what others had written before it.
    const laterVersions = steps.slice(-1).filter(({ after }) => after.id !== firstVersion.id)
    return [keepFirstVersion, ...laterVersions]
  }
  const leavesChanges = isChangedSince || history.some((step) => step.author === "unknown" && hasChanged(step))
  const mayHaveCut = includesRest && isEditedByAgent && leavesChanges
  return [...(mayHaveCut ? [keepFirstVersion] : []), ...steps.slice(firstChange)]
}

const hasChanged = ({ before, after }: Pick<HistoryStep, "before" | "after">) => before.id !== after.id
