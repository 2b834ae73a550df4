// The sections of a report, shown one at a time: the overall opinion, and each reviewed dimension.

import { createMemo, For, Show } from "solid-js"
import { isRecord, recordOf } from "#common/json.ts"
import { type ReviewDimension, reviewHasContent, reviewRemarks, type ReviewReportModel } from "#common/review/report.ts"
import { ReviewBlock, ReviewContent, ReviewMember } from "#renderer/documents/review/report/report-content.tsx"
import { ReviewScores, subScoresOf } from "#renderer/documents/review/report/scores.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import { PanelTabs } from "#renderer/kit/panel/tabs.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/**
 * Stands among the dimensions' keys as a tab value, so no dimension may have this key.
 */
const OVERVIEW = "overview"

interface PartsProps {
  model: ReviewReportModel
  expanded: boolean
  /**
   * Falsy until something is chosen; `selectedPart` then picks a default.
   */
  chosenPart: string
  onChoose: (part: string) => void
}

export function ReviewParts(props: PartsProps) {
  const { t } = useLanguage()
  const dimensions = () => props.model.dimensions
  // The options of the expanded view's menu, in the same order as the tabs.
  const keys = () => [OVERVIEW, ...dimensions().map(({ key }) => key)]
  // The default is derived, not reported through `onChoose`, so it can still change with the
  // report or with `expanded` until the user chooses.
  const selectedPart = createMemo(() => {
    // A choice wins even if no dimension has its key; the panel then falls back to the overview.
    if (props.chosenPart) return props.chosenPart
    if (props.expanded) return OVERVIEW
    // The compact view already shows the overview above the tabs, so it starts with something to
    // read: if the first dimension is empty and the second has three issues, the second opens.
    const firstWithFindings = dimensions().find(
      ({ issues, synthesis }) => issues.length > 0 || reviewHasContent(synthesis)
    )
    // With no findings anywhere the first dimension opens, and without dimensions the overview.
    return (firstWithFindings ?? dimensions()[0])?.key ?? OVERVIEW
  })
  // For example "Methods · 3" for a dimension with three issues. Any other key gets the summary's
  // label.
  const labelOf = (part: string) => {
    const dimension = dimensions().find(({ key }) => key === part)
    return dimension ? `${dimension.label} · ${dimension.issues.length}` : t("quorvel.manuscript.summary")
  }
  // The expanded view keeps its tabs even without dimensions, with the overview as the only one.
  // The compact view then has no tabs and shows just the overview.
  const hasParts = () => dimensions().length > 0 || props.expanded
  /** The overview stands above the tabs, unless it is the selected tab. */
  const hasOverview = () => !props.expanded && !(hasParts() && selectedPart() === OVERVIEW)
  // Set by the `ref` of the tabs, and read only in their `onChange`, which can't run before they
  // exist.
  let root!: HTMLDivElement

  // Clicks on a tab call `onChoose` directly, so they count even if the focus is outside the tabs
  // and `onChange` ignores the change. A click on the default tab also makes it the user's choice,
  // though the selection stays the same.
  return (
    <>
      <Show when={hasOverview() && reviewHasContent(props.model.overview)}>
        <section data-slot="overview">
          <Overview {...props.model} />
        </section>
      </Show>
      <Show when={hasParts()}>
        <PanelTabs
          ref={root}
          value={selectedPart()}
          // The tabs also report changes not made by the user, for example while the report moves to another parent.
          onChange={(part) => root.contains(document.activeElement) && props.onChoose(part)}
          orientation={props.expanded ? "vertical" : "horizontal"}
        >
          <Show when={props.expanded}>
            <Select
              class="qv-review-select"
              aria-label={t("quorvel.manuscript.dimensions")}
              options={keys()}
              current={selectedPart()}
              label={labelOf}
              onSelect={props.onChoose}
            />
          </Show>
          <PanelTabs.List aria-label={t("quorvel.manuscript.dimensions")}>
            <PanelTabs.Trigger value={OVERVIEW} onClick={() => props.onChoose(OVERVIEW)}>
              {t("quorvel.manuscript.summary")}
            </PanelTabs.Trigger>
            <For each={dimensions()}>
              {(dimension) => (
                <PanelTabs.Trigger value={dimension.key} onClick={() => props.onChoose(dimension.key)}>
                  {dimension.label}
                  <small>{dimension.issues.length}</small>
                </PanelTabs.Trigger>
              )}
            </For>
          </PanelTabs.List>
          {/* `keyed` recreates the panel for each part. One that closed while the report moved would stay visible. */}
          <Show when={selectedPart()} keyed>
            {(part) => (
              <PanelTabs.Content value={part}>
                <Show when={dimensions().find(({ key }) => key === part)} fallback={<Overview {...props.model} />}>
                  {(dimension) => <Dimension {...dimension()} />}
                </Show>
              </PanelTabs.Content>
            )}
          </Show>
        </PanelTabs>
      </Show>
    </>
  )
}

function Overview(props: Pick<ReviewReportModel, "overview">) {
  const { t } = useLanguage()
  // As a tab of its own the overview may be empty, hence the fallback. Above the tabs,
  // `ReviewParts` leaves it out in that case.
  return (
    <>
      <h3>{t("quorvel.manuscript.overview")}</h3>
      <Show when={reviewHasContent(props.overview)} fallback={<p>{t("quorvel.manuscript.noDetails")}</p>}>
        <ReviewContent value={props.overview} />
      </Show>
    </>
  )
}

function Dimension(props: ReviewDimension) {
  const { t, plural } = useLanguage()
  // Empty if `subScoresOf` finds no scores to draw; the raw value is then shown instead, so
  // nothing is lost.
  const subScores = createMemo(() => subScoresOf(props.subScores))
  // One of the three is enough to drop the note at the end.
  const hasDetails = () =>
    props.issues.length > 0 || reviewHasContent(props.synthesis) || reviewHasContent(props.rationale)
  // The order is fixed: remarks, reasons for the score, issues, then the blocks on sections,
  // figures and literature. The issues are numbered by their position in the array.
  return (
    <>
      <h3>
        {props.label}
        <small>{plural("quorvel.manuscript.issueCount", props.issues.length)}</small>
      </h3>
      <ReviewContent value={reviewRemarks(props.synthesis)} />
      <ReviewBlock heading={t("quorvel.manuscript.scoreReason")} when={[props.rationale, props.subScores]}>
        <ReviewContent value={props.rationale} />
        <Show when={subScores().length > 0} fallback={<ReviewContent value={props.subScores} />}>
          <ReviewScores dimensions={subScores()} />
        </Show>
      </ReviewBlock>
      <Show when={props.issues.length > 0}>
        <h4>{t("quorvel.manuscript.issues")}</h4>
        <ol data-slot="issues" aria-label={t("quorvel.manuscript.issues")}>
          <For each={props.issues}>{(issue, index) => <ReviewIssue value={issue} index={index()} />}</For>
        </ol>
      </Show>
      <ReviewBlock heading={t("quorvel.manuscript.sections")} when={props.sections}>
        <ReviewContent value={props.sections} />
      </ReviewBlock>
      <ReviewBlock heading={t("quorvel.manuscript.figures")} when={props.figures}>
        <ReviewContent value={props.figures} />
      </ReviewBlock>
      <ReviewBlock heading={t("quorvel.manuscript.literature")} when={props.literature}>
        <ReviewContent value={props.literature} />
      </ReviewBlock>
      <Show when={!hasDetails()}>
        <p>{t("quorvel.manuscript.noDetails")}</p>
      </Show>
    </>
  )
}

/** `index` counts from 0. */
function ReviewIssue(props: { value: unknown; index: number }) {
  const { t } = useLanguage()
  const issue = () => recordOf(props.value)
  // A title that is missing, blank or not a string gives way to a general one, so the heading is
  // never empty.
  const title = () => {
    const { title } = issue()
    return typeof title === "string" && title.trim() ? title : t("quorvel.manuscript.issue")
  }
  const others = () => {
    // Destructured only to remove them: the markup below shows these members itself, and `others`
    // must not repeat them.
    const { title, fallacy, quote, analysis, suggestion, ...others } = issue()
    return others
  }
  // The number is `index` plus 1, padded to two digits: 0 gives "01", 9 gives "10". A value that
  // isn't a record has no members to pick, so it is shown whole.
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
