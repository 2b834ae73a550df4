// Builds the rows of one turn.

import type { Part, StoredError } from "#common/message.ts"
import type { FileDiff, SessionStatus } from "#common/session.ts"
import { type FailureCause, failureCause, unwrapErrorMessage } from "#renderer/timeline/failure/cause.ts"
import { messageComments } from "#renderer/timeline/message/message-content.ts"
import type { TimelineRow } from "#renderer/timeline/model/timeline-row-model.ts"
import type { Turn } from "#renderer/timeline/model/turns.ts"
import { groupMessageParts } from "#renderer/timeline/part/group.ts"

interface TurnInput extends Turn {
  userParts: readonly Part[]
  /** The visible parts of the answers. */
  shown: readonly Part[]
  isFirst: boolean
  /** "idle" for every turn but the newest. */
  status: SessionStatus["type"]
  showReasoning: boolean
  /** Shows comments in the user's message instead of in a row above it. */
  inlineComments: boolean
  /** Called only if the turn has a "thinking" row. */
  reasoningHeading: () => string | undefined
}

export function constructMessageRows(turn: TurnInput) {
  const userMessageID = turn.user.id
  const hasStrip = !turn.inlineComments && messageComments(turn.userParts).length > 0
  const isCompaction = turn.userParts.some(({ type }) => type === "compaction")
  const failure = turnFailure(turn)
  const diffs = turn.status === "idle" ? uniqueSummaryDiffs(turn.user.summary?.diffs) : []
  const isThinking =
    turn.status === "busy" && !failure && (turn.showReasoning ? turn.shown.length === 0 : !turn.shown.some(isExecuting))

  const rows: TimelineRow[] = []
  if (!turn.isFirst) rows.push({ kind: "TurnGap", userMessageID })
  if (hasStrip) rows.push({ kind: "CommentStrip", userMessageID })
  rows.push({ kind: "UserMessage", userMessageID, anchor: !hasStrip })
  if (isCompaction) rows.push({ kind: "TurnDivider", userMessageID, label: "compaction" })
  rows.push(...answerRows(turn, isCompaction))
  if (isThinking) rows.push({ kind: "Thinking", userMessageID, reasoningHeading: turn.reasoningHeading() })
  if (turn.status === "retry") rows.push({ kind: "Retry", userMessageID })
  if (diffs.length > 0) rows.push({ kind: "DiffSummary", userMessageID, diffs })
  if (failure) rows.push({ kind: "Error", userMessageID, ...failure })
  return rows
}

function answerRows({ user, answers, shown }: TurnInput, isCompaction: boolean): TimelineRow[] {
  const userMessageID = user.id
  let groups = 0
  const rowsOf = (parts: readonly Part[]) =>
    groupMessageParts(
      parts.map((part) => ({ messageID: part.messageID, part })),
      answers[0]?.path.cwd ?? ""
    ).map((group): TimelineRow => ({
      kind: "AssistantPart",
      userMessageID,
      group,
      previousAssistantPart: groups++ > 0
    }))

  const stopped = isCompaction ? -1 : answers.findIndex(({ error }) => error?.name === "MessageAbortedError")
  if (stopped < 0) return rowsOf(shown)
  const later = new Set(answers.slice(stopped + 1).map(({ id }) => id))
  return [
    ...rowsOf(shown.filter(({ messageID }) => !later.has(messageID))),
    { kind: "TurnDivider", userMessageID, label: "interrupted" },
    ...rowsOf(shown.filter(({ messageID }) => later.has(messageID)))
  ]
}

/** Why the turn failed. A truncated or empty answer is a failure, an interruption by the user isn't. */
function turnFailure({ answers, shown, status }: TurnInput): { cause: FailureCause; text: string } | undefined {
  const { error, finish } = answers.at(-1) ?? {}
  if (error?.name === "MessageAbortedError") return undefined
  if (error) return { cause: failureCause(error), text: errorText(error) }
  if (status !== "idle") return undefined
  if (finish === "length") return { cause: "length", text: "" }
  return finish === "stop" && saysNothing(shown) ? { cause: "empty", text: "" } : undefined
}

export const saysNothing = (shown: readonly Part[]) => shown.every(({ type }) => type === "reasoning")

/** Keeps only the last entry of each file. */
function uniqueSummaryDiffs(diffs: readonly FileDiff[] = []) {
  const last = new Map(diffs.map((diff) => [diff.file, diff]))
  return diffs.filter((diff) => last.get(diff.file) === diff)
}

const isExecuting = (part: Part) =>
  part.type === "tool" && (part.state.status === "pending" || part.state.status === "running")

const errorText = ({ data }: StoredError) => unwrapErrorMessage("message" in data ? String(data.message ?? "") : "")
