/*
 * Renders one issue of a report as a numbered list item. A record shows its quote, analysis and
 * suggestion in this order, whatever their order in the data, and then its remaining members. Any
 * other value is passed on whole to `ReviewContent`.
 */
import { Show } from "solid-js"
import { isRecord } from "#common/json.ts"
import { reviewObject } from "#common/review/report.ts"
import { ReviewContent, ReviewMember } from "#renderer/documents/review/report/report-content.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** `index` counts from 0. */
export function ReviewIssue(props: { value: unknown; index: number }) {
  const { t } = useLanguage()
  const issue = () => reviewObject(props.value)
  const title = () => {
    const { title } = issue()
    return typeof title === "string" && title.trim() ? title : t("quorvel.manuscript.issue")
  }
  // Leaves out the members that have a place of their own, which would otherwise appear twice. A
  // blank title is dropped too, as the header replaces it.
  const others = () => {
    const { title, fallacy, quote, analysis, suggestion, ...others } = issue()
    return others
  }
  return (
    <li data-slot="issue">
      <header>
        <span data-slot="number">{String(props.index + 1).padStart(2, "0")}</span>
        <h3>{title()}</h3>
        <Show when={issue()["fallacy"]}>
          <span data-slot="tag">{String(issue()["fallacy"])}</span>
        </Show>
      </header>
      <Show when={isRecord(props.value)} fallback={<ReviewContent value={props.value} />}>
        <ReviewMember name="quote" value={issue()["quote"]} />
        <ReviewMember name="analysis" value={issue()["analysis"]} />
        <ReviewMember name="suggestion" value={issue()["suggestion"]} />
        <ReviewContent value={others()} />
      </Show>
    </li>
  )
}
