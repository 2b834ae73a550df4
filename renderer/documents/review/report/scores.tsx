/*
 * Turns scores into labelled rows with a meter and a figure, and reads such rows out of untyped
 * report data. `subScoresOf` produces the same row shape that `ReviewScores` accepts. The list
 * decides once whether to appear at all, and each row then decides separately whether it can draw
 * a meter and a figure.
 */
import { For, Show } from "solid-js"
import { isRecord, type JsonRecord, recordOf } from "#common/json.ts"
import { type ReviewDimension, type ReviewScore, reviewScore } from "#common/review/report.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

type Row = Pick<ReviewDimension, "label" | "score">

/** Lists each dimension with its score. Renders nothing if none has a score. */
export function ReviewScores(props: { dimensions: readonly Row[] }) {
  const { t } = useLanguage()
  return (
    <Show when={props.dimensions.some(({ score }) => score.value !== undefined)}>
      <ul data-slot="scores" aria-label={t("quorvel.manuscript.scores")}>
        <For each={props.dimensions}>{(row) => <ScoreRow {...row} />}</For>
      </ul>
    </Show>
  )
}

function ScoreRow(props: Row) {
  const { t } = useLanguage()
  // The filled part of the meter, kept between 0 and 1: 15 of 25 gives 0.6, and 30 of 25 gives 1.
  // Without a positive maximum there is nothing to divide by, so the meter is left out while the
  // figure still appears.
  const share = () => {
    const { value, max = 0 } = props.score
    return value !== undefined && max > 0 ? Math.min(Math.max(value / max, 0), 1) : undefined
  }
  return (
    <li>
      <span>{props.label}</span>
      <Show when={share() !== undefined}>
        <span
          data-slot="gauge"
          role="meter"
          aria-label={props.label}
          aria-valuenow={props.score.value}
          aria-valuemin={0}
          aria-valuemax={props.score.max}
          style={{ "--share": share() }}
        />
      </Show>
      <span data-slot="score">
        <Show when={props.score.value !== undefined} fallback={t("quorvel.manuscript.unscored")}>
          <ReviewScoreText {...props.score} />
        </Show>
      </span>
    </li>
  )
}

export const ReviewScoreText = (props: ReviewScore) => (
  <>
    <b>{props.value}</b>
    <Show when={props.max !== undefined}>{` / ${props.max}`}</Show>
  </>
)

/** Accepts a list of rows, or a record of scores by name. */
export function subScoresOf(value: unknown): Row[] {
  // In a record, the key becomes the label: `{ clarity: 4 }` gives `{ label: "clarity", score: 4
  // }`. The row is spread after it, so a label inside the row wins.
  const rows: JsonRecord[] = Array.isArray(value)
    ? value.map(recordOf)
    : Object.entries(recordOf(value)).map(([label, row]) => ({ label, ...(isRecord(row) ? row : { score: row }) }))
  return rows.flatMap((row) => {
    const label = row["label"] ?? row["name"] ?? row["key"]
    const score = reviewScore(row)
    // Rows without a text label or a usable score are dropped, not shown as unscored.
    return typeof label === "string" && score.value !== undefined ? [{ label, score }] : []
  })
}
