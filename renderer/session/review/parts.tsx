// The parts that the reviews of both designs have in common.

import { Match, Show, Switch, untrack } from "solid-js"
import { Dynamic } from "solid-js/web"
import {
  SessionReviewEmptyChanges,
  SessionReviewEmptyNoGit,
  SessionReviewNoGitLine
} from "#renderer/content/review/panel/empty.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { SessionDocumentsEmpty } from "#renderer/session/documents/views.tsx"
import { FailureLine } from "#renderer/session/page/failure.tsx"
import type { Review } from "#renderer/session/review/session-review-controller.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useSync } from "#renderer/sync/sync.ts"

/**
 * Keeps no mode of its own: it shows the review's current mode and hands a choice to `setMode`.
 * The labels are built from the mode's name, so a new mode also needs a translation under
 * `session.review.mode.`.
 */
export function ReviewModeSelect(props: { review: Review }) {
  const { t } = useLanguage()
  return (
    <Select
      class="review-mode"
      appearance="inline"
      placement="bottom-start"
      gutter={6}
      aria-label={t("session.review.mode")}
      options={props.review.modes()}
      current={props.review.mode()}
      label={(mode) => t(`session.review.mode.${mode}`)}
      onSelect={props.review.setMode}
    />
  )
}

/**
 * The fallback says that there is nothing to show, so it must wait until neither a failure nor a
 * pending load matches. A failure is tested first and therefore replaces the loading state.
 */
export function EmptyReview(props: { review: Review }) {
  const { t } = useLanguage()
  const { params } = useSessionLayout()
  const isSlow = createDelayedPending(() => !props.review.diffsReady())
  // A missing record counts only in the "turn" mode. There it gives "unrecorded", which keeps a
  // turn without a record apart from a turn without changes. In the other modes the result is
  // "changes", whatever `lacksTurnRecord` would return.
  function reason() {
    if (props.review.mode() !== "turn") return "changes"
    return props.review.lacksTurnRecord() ? "unrecorded" : "turn"
  }
  return (
    <Switch
      fallback={
        <>
          <SessionDocumentsEmpty sessionID={params.id} fallback={<SessionReviewEmptyChanges reason={reason()} />} />
          <FirstVersionOffer review={props.review} />
        </>
      }
    >
      <Match when={props.review.failure()}>
        <LoadFailure review={props.review} />
      </Match>
      <Match when={!props.review.diffsReady()}>
        <Show when={isSlow()}>
          <LoadingStatus>{t("session.review.loadingChanges")}</LoadingStatus>
        </Show>
      </Match>
    </Switch>
  )
}

/** Shown outside of repositories: in an empty review, or as a line above the changes. */
export function FirstVersionOffer(props: { review: Review }) {
  const sync = useSync()
  // The object is created once with the review, so it is read once. Its `pending` and `failure`
  // are still called inside the JSX below and stay reactive.
  const firstVersion = untrack(() => props.review.firstVersion)
  // `Dynamic` changes the component when the first changes arrive or the last ones go. Both
  // components get the same props, and the state lives in `firstVersion`, so a running request or
  // its failure carries over.
  return (
    // The repository exists before its files are saved.
    <Show when={firstVersion.pending() || !sync().hasGit}>
      <Dynamic
        component={props.review.hasReview() ? SessionReviewNoGitLine : SessionReviewEmptyNoGit}
        pending={firstVersion.pending()}
        failure={firstVersion.failure()}
        onInitGit={firstVersion.save}
      />
    </Show>
  )
}

/**
 * Safe to place without a check, as it is empty while there is no failure. Above a filled review
 * it adds a line and leaves the changes in view.
 */
export function LoadFailure(props: { review: Review }) {
  const { t } = useLanguage()
  return (
    <Show when={props.review.failure()}>
      <FailureLine onRetry={props.review.refresh}>
        {t("session.review.loadFailed", { reason: formatServerError(props.review.failure(), t) })}
      </FailureLine>
    </Show>
  )
}
