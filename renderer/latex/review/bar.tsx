// The bar below the panes while proposals are pending, for stepping through them and deciding all at once.

import { createSignal, createUniqueId, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { createDelayedPending, Loader } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { type DecisionFocusProps, keepDecisionFocus } from "#renderer/latex/review/focus.ts"
import { DecisionButtons, ProposalList } from "#renderer/latex/review/proposal-list.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./bar.css"

export function LatexReviewBar(props: DecisionFocusProps) {
  const { t, plural } = useLanguage()
  // Called outside the `Show` below, so it goes on working when the bar renders nothing, and can
  // still hand on the focus after the last proposal is decided.
  keepDecisionFocus(props)
  const [isOpen, setOpen] = createSignal(false)
  const listID = createUniqueId()
  const count = () => props.review.actions().length
  // The error of a decision goes before a failed listing. An empty string means that there is no
  // failure, and hides the alert.
  const failure = () =>
    props.review.state.error || (props.review.state.hasListFailed ? t("quorvel.pending.loadFailed") : "")
  // Without a focused proposal, `findIndex` gives -1 and the position is 0, which the summary
  // shows as a dash: "– / 3". With the second of three focused it shows "2 / 3".
  const position = () => props.review.actions().findIndex(({ id }) => id === props.review.state.focusID) + 1
  const isSlow = createDelayedPending(() => props.review.state.busy)

  // The button doesn't repeat the failed decision. It saves unsaved text, opens the file again and
  // then asks for the list.
  const Failure = () => (
    <div data-slot="review-failure" role="alert">
      <Icon name="circle-alert" />
      <p>{failure()}</p>
      <Button
        variant="ghost"
        size="compact"
        disabled={props.review.locked()}
        onClick={() => void props.review.reload()}
      >
        {t("quorvel.review.reload")}
      </Button>
    </div>
  )

  // The count and the edits of the buttons come from the same list. So "all" means the proposals
  // of the whole project, not just those for the open file.
  const Summary = () => (
    <div data-slot="review-summary">
      <Button
        variant="ghost"
        size="compact"
        icon={isOpen() ? "chevron-down" : "chevron-up"}
        label={plural("quorvel.review.count", count())}
        aria-expanded={isOpen()}
        aria-controls={listID}
        onClick={() => setOpen(!isOpen())}
      />
      <div data-slot="review-steps">
        <Step direction={-1} />
        <span>{`${position() || "–"} / ${count()}`}</span>
        <Step direction={1} />
      </div>
      <Show when={isSlow()}>
        <Loader />
      </Show>
      <DecisionButtons review={props.review} edits={props.review.actions()} wording="all" />
    </div>
  )

  // Keeps no position: `move` looks up the focused proposal at each click, so the steps stay right
  // when the list has changed in between.
  const Step = (step: { direction: -1 | 1 }) => (
    <ToolButton
      icon={step.direction < 0 ? "chevron-left" : "chevron-right"}
      label={t(step.direction < 0 ? "quorvel.review.previous" : "quorvel.review.next")}
      disabled={props.review.locked()}
      onClick={() => void props.review.move(step.direction)}
    />
  )

  // A failure alone keeps the bar on screen, so the error of a decision that has emptied the list
  // can still be read. In that case the alert stands alone, without list and summary.
  return (
    <Show when={count() > 0 || failure()}>
      <section data-component="latex-review-bar" aria-label={t("quorvel.review.bar")}>
        <Show when={props.review.preview()}>
          {(edit) => (
            <div data-slot="review-preview">
              <Icon name="eye" />
              <p title={edit().rationale}>{t("quorvel.review.previewing", { path: edit().path })}</p>
              <Button variant="ghost" size="compact" onClick={() => props.review.leavePreview()}>
                {t("quorvel.review.leavePreview")}
              </Button>
              <DecisionButtons review={props.review} edits={[edit()]} wording="one" />
            </div>
          )}
        </Show>
        <Show when={failure()}>
          <Failure />
        </Show>
        <Show when={count() > 0}>
          <Show when={isOpen()}>
            <ProposalList id={listID} review={props.review} />
          </Show>
          <Summary />
        </Show>
      </section>
    </Show>
  )
}
