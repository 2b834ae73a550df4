// The report of a finished review.

import { createMemo, Show } from "solid-js"
import { reviewHasContent, reviewReportModel } from "#common/review/report.ts"
import { ReviewParts } from "#renderer/documents/review/report/parts.tsx"
import { ReviewMarkdown } from "#renderer/documents/review/report/report-content.tsx"
import { ReviewScores, ReviewScoreText } from "#renderer/documents/review/report/scores.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./report.css"

/**
 * The report is untyped and is only interpreted by `reviewReportModel`. The selected part belongs
 * to the caller: it comes in as `dimension`, and changes go out through `onDimensionChange`.
 */
interface ReportProps {
  report: unknown
  /** Shown if the report has no known structure. */
  markdown: string
  title: string
  /** The part that the user has selected. Empty at first. */
  dimension: string
  onDimensionChange: (dimension: string) => void
  /** Whether the report is shown in a tab, not in a window. */
  expanded: boolean
}

/**
 * Chooses between the structured view and the plain Markdown text. The title, total, scores and
 * parts all exist only in the structured view.
 */
export function ReviewReport(props: ReportProps) {
  const { t } = useLanguage()
  // Memoized because the check, the total, the scores and the parts all read it. The report is
  // interpreted again only when it changes.
  const model = createMemo(() => reviewReportModel(props.report))
  const score = () => model().score
  // Any one of the three is enough. The score is compared with `undefined` and not tested for
  // truth, so a total of 0 still counts as structure.
  const isStructured = createMemo(
    () => model().dimensions.length > 0 || score().value !== undefined || reviewHasContent(model().overview)
  )
  return (
    <Show when={isStructured()} fallback={<ReviewMarkdown text={props.markdown} />}>
      <article data-component="review-report" data-expanded={flag(props.expanded)} aria-label={props.title}>
        <header>
          <small>{t("quorvel.manuscript.results")}</small>
          <h2>{props.title}</h2>
          <Show when={score().value !== undefined}>
            <p data-slot="total" role="group" aria-label={t("quorvel.manuscript.total")}>
              <ReviewScoreText {...score()} />
              <small>{t("quorvel.manuscript.total")}</small>
            </p>
          </Show>
        </header>
        <ReviewScores dimensions={model().dimensions} />
        <ReviewParts
          model={model()}
          expanded={props.expanded}
          chosenPart={props.dimension}
          onChoose={props.onDimensionChange}
        />
      </article>
    </Show>
  )
}
