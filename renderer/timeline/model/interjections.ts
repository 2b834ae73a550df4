import type { TimelineRow } from "#renderer/timeline/model/timeline-row-model.ts"

/** Inserts the rows of an interjection before what its turn has shown since. */
export function insertInterjection(
  rows: readonly TimelineRow[],
  interjection: readonly TimelineRow[],
  laterAnswerIDs: ReadonlySet<string>
) {
  const index = rows.findIndex((row) =>
    row.kind === "AssistantPart" ? laterAnswerIDs.has(answerIDOf(row)) : isAtEnd(row)
  )
  return rows.toSpliced(index < 0 ? rows.length : index, 0, ...interjection)
}

function answerIDOf({ group }: TimelineRow<"AssistantPart">) {
  const ref = group.type === "part" ? group.ref : group.refs[0]
  return ref?.messageID ?? ""
}

/** Whether the row stands below the answers. */
const isAtEnd = (row: TimelineRow) =>
  row.kind === "TurnDivider"
    ? row.label === "interrupted"
    : row.kind === "Thinking" || row.kind === "Retry" || row.kind === "DiffSummary" || row.kind === "Error"
