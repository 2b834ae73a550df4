// The content of a review's window or tab: the form for its goal, its progress, or its report.

import { For, Match, onMount, Show, Switch, untrack } from "solid-js"
import type { ReviewPhase } from "#common/cloud/review.ts"
import { LibraryFailure } from "#renderer/documents/library.tsx"
import { ReviewReport } from "#renderer/documents/review/report/report.tsx"
import type { ManuscriptReviewSession } from "#renderer/documents/review/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./review.css"

/**
 * Counted as `length` does, in UTF-16 units, so most emoji take two or more.
 */
const MAX_GOAL = 2000
/**
 * In the order of progress: `Progress` derives what is done from a step's position. The phases
 * with a display of their own, such as "failed", are left out.
 */
const STEPS = ["preparing", "uploading", "parsing", "submitting", "reviewing"] as const satisfies ReviewPhase[]

interface BodyProps {
  /**
   * Owns the state that the form, the progress and the report share; the components here keep none
   * of their own.
   */
  session: ManuscriptReviewSession
  title: string
  /** Shown in a tab, whose toolbar has the commands. */
  expanded: boolean
}

export function ManuscriptReviewBody(props: BodyProps) {
  const { t } = useLanguage()
  // A function, so that each read goes through `props` and stays reactive.
  const state = () => props.session.state
  // The form appears if there is no review yet, or if `compose` asks for a new one while the last
  // row is kept. "completed" needs its own `Match` even when it shows no notice, since the
  // fallback would present a finished review as progress. The footer waits until the session is no
  // longer active, and the report depends on `hasReport()`, not on the phase.
  return (
    <>
      <Show when={state().error}>
        {(error) => <LibraryFailure>{t(`quorvel.manuscript.problem.${error()}`)}</LibraryFailure>}
      </Show>
      <Show when={!state().compose && state().row} fallback={<ReviewStart session={props.session} />}>
        {(row) => (
          <>
            <p data-slot="goal">
              <small>{t("quorvel.manuscript.goal")}</small>
              {row().goal}
            </p>
            <Switch fallback={<Progress phase={row().phase} />}>
              <Match when={row().phase === "unconfirmed"}>
                <div data-slot="notice">
                  <Icon name="info" />
                  <p>{t("quorvel.manuscript.unconfirmed")}</p>
                </div>
              </Match>
              <Match when={row().phase === "failed"}>
                <LibraryFailure>{t("quorvel.manuscript.failedHint", { reason: row().reason ?? "" })}</LibraryFailure>
              </Match>
              <Match when={row().phase === "completed"}>
                <Show when={props.session.isOutdated()}>
                  <div data-slot="notice">
                    <Icon name="info" />
                    <p>{t("quorvel.manuscript.old")}</p>
                  </div>
                </Show>
              </Match>
            </Switch>
            <Show when={!props.session.active()}>
              <ReviewFooter {...props} />
            </Show>
            <Show when={props.session.hasReport()}>
              <ReviewReport
                report={row().report}
                markdown={row().reportMarkdown || props.session.reportText()}
                title={props.title}
                expanded={props.expanded}
                dimension={state().dimension}
                onDimensionChange={(dimension) => props.session.setState({ dimension })}
              />
            </Show>
          </>
        )}
      </Show>
    </>
  )
}

function ReviewStart(props: { session: ManuscriptReviewSession }) {
  const { t } = useLanguage()
  // Without support the form isn't created at all, so nothing can be submitted.
  return (
    <Show when={props.session.supported} fallback={<p>{t("quorvel.manuscript.needsCloud")}</p>}>
      <GoalForm session={props.session} />
    </Show>
  )
}

function GoalForm(props: { session: ManuscriptReviewSession }) {
  const { t } = useLanguage()
  // Taken from the session once. `state` must stay whole: its members are read in the markup,
  // where they are tracked, while destructuring them here would freeze their values.
  const { state, setState, goal, setGoal, active, start } = untrack(() => props.session)
  // The goal is locked while the session is busy or a review is active. The left button only
  // leaves the form and returns to the kept row, so it needs one to exist. A goal of nothing but
  // spaces can't be submitted, because the check trims it.
  return (
    <form
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a new page.
        event.preventDefault()
        void start()
      }}
    >
      <TextField
        // "Review again" replaces the button that had the focus with this form.
        ref={(field) => onMount(() => field.focus())}
        multiline
        label={t("quorvel.manuscript.goal")}
        placeholder={t("quorvel.manuscript.goalPlaceholder")}
        description={`${goal().length} / ${MAX_GOAL}`}
        maxLength={MAX_GOAL}
        value={goal()}
        onChange={setGoal}
        disabled={state.busy || active()}
      />
      <p>{t("quorvel.manuscript.terms")}</p>
      <div data-slot="actions">
        <Show when={state.row}>
          <Button size="small" variant="ghost" disabled={state.busy} onClick={() => setState({ compose: false })}>
            {t(active() ? "quorvel.manuscript.showProgress" : "quorvel.manuscript.showLast")}
          </Button>
        </Show>
        <Button type="submit" size="small" variant="contrast" disabled={state.busy || active() || !goal().trim()}>
          <Show when={state.busy}>
            <Loader />
          </Show>
          {t("quorvel.manuscript.start")}
        </Button>
      </div>
    </form>
  )
}

function Progress(props: { phase: ReviewPhase }) {
  const { t } = useLanguage()
  // For "parsing" this is 2: steps 0 and 1 get a check mark, 2 the loader, and 3 and 4 a dot. A
  // phase outside `STEPS` gives -1, which marks no step as current or done.
  const currentStep = () => STEPS.findIndex((step) => step === props.phase)
  // During "preparing" the text below the steps differs from that of all later phases.
  return (
    <>
      <ol data-slot="steps">
        <For each={STEPS}>
          {(step, index) => (
            <li aria-current={index() === currentStep() ? "step" : undefined} data-done={flag(index() < currentStep())}>
              <Switch fallback={<span data-slot="dot" />}>
                <Match when={index() === currentStep()}>
                  <Loader />
                </Match>
                <Match when={index() < currentStep()}>
                  <Icon name="check" />
                </Match>
              </Switch>
              {t(`quorvel.manuscript.phase.${step}`)}
            </li>
          )}
        </For>
      </ol>
      <p>{t(props.phase === "preparing" ? "quorvel.manuscript.keepStill" : "quorvel.manuscript.background")}</p>
    </>
  )
}

/** Shows the cost of the review, and the button for the next one. */
function ReviewFooter(props: BodyProps) {
  const { t } = useLanguage()
  // Returns a text or false, which renders as nothing. A failed review without a known charge
  // therefore shows no cost.
  const cost = () => {
    const coins = props.session.chargedCoins()
    // Compared with undefined, so that a charge of 0 is still shown as a charge.
    if (coins !== undefined) return t("quorvel.manuscript.charged", { coins })
    return props.session.state.row?.phase === "completed" && t("quorvel.manuscript.pending")
  }
  // In a tab the button is left out, as the toolbar there has the commands.
  return (
    <div data-slot="ending">
      <span>{cost()}</span>
      <Show when={!props.expanded}>
        <Button size="compact" variant="outline" icon="reload" onClick={() => props.session.startOver()}>
          {t("quorvel.manuscript.again")}
        </Button>
      </Show>
    </div>
  )
}
