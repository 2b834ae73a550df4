/*
 * Shows the changed files of a session beside a preview of the active one. The review object from
 * the props holds the data, while the panel measures its own element to decide when to render the
 * preview and whether two columns fit. Choosing a file goes back into the review, whose active
 * file then marks the sidebar entry and rebuilds the preview through its key. A failed load
 * appears above the files while there are changes. Without changes, the empty view picks between
 * failure, loading, a missing repository and the session's documents.
 */
import { createEffect, createMemo, Match, on, Show, Switch } from "solid-js"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { SelectV2 } from "#renderer/kit/menu/select.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { DiffChangesCounts } from "#renderer/review/diff/changes.tsx"
import { ReviewPanelV2Sidebar } from "#renderer/review/panel/changed-files.tsx"
import { SessionReviewEmptyChangesV2, SessionReviewEmptyNoGitV2 } from "#renderer/review/panel/empty.tsx"
import { SessionReviewV2 } from "#renderer/review/panel/view.tsx"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { SessionDocumentsEmpty } from "../documents/views.tsx"
import { FailureLine } from "../page/failure.tsx"
import type { Review } from "./controller.ts"
import { ChangePreview } from "./preview.tsx"
import "./panel.css"

/** Below this, two columns of wrapped text hold only a few words a line. */
const SPLIT_WIDTH_MIN = 560

export default function ReviewPanel(props: { review: Review }) {
  // oxlint-disable-next-line solid/reactivity -- it outlives this panel
  const { review } = props
  const state = review.panelState
  const [layout, comments, { sessionKey }] = [useLayout(), useComments(), useSessionLayout()]
  const { size, observe } = createElementSize()
  // The observed element also contains the sidebar, so an open sidebar's width is subtracted. At
  // 800 pixels with a sidebar of 260, 540 remain, which is below 560, so the view is unified.
  // Closing the sidebar leaves 800 and allows two columns again.
  const canSplit = createMemo(
    () => size().width - (state.sidebarOpened() ? state.sidebarWidth() : 0) >= SPLIT_WIDTH_MIN
  )
  // Falls back without writing to the layout, so the user's choice returns as soon as there is
  // room.
  const diffStyle = () => (canSplit() ? layout.review.diffStyle() : "unified")
  // The layout depends on the width, so the first rows wait for it.
  const isMeasured = createMemo((was) => was || size().width > 0)
  // A new session, mode or path gives a new string, and the keyed `Show` then builds a new
  // preview. That is required because `ChangePreview` reads its path only once. Before the width
  // is known or without an active file the value is falsy, so nothing is rendered and the `!` on
  // the path below holds.
  const previewKey = () =>
    isMeasured() && review.activeDiff() && [sessionKey(), review.mode(), review.activeDiff()].join("\n")

  // `on` tracks the focus alone, so nothing that `selectFile` reads can run this again and undo a
  // later choice by the user.
  createEffect(on(comments.focus, (focus) => focus && review.selectFile(focus.file)))

  return (
    <div ref={observe} data-component="session-review">
      <Show when={review.hasReview()}>
        <LoadFailure review={review} />
      </Show>
      <SessionReviewV2
        files={review.files()}
        activeFile={review.activeDiff()}
        onSelectFile={review.selectFile}
        title={<ModeSelect review={review} />}
        stats={<DiffChangesCounts changes={review.diffs()} />}
        sidebarOpen={state.sidebarOpened()}
        sidebar={
          <ReviewPanelV2Sidebar
            state={state}
            title={<ModeSelect review={review} />}
            stats={<DiffChangesCounts changes={review.diffs()} />}
            files={review.files()}
            kinds={review.kinds()}
            active={review.activeDiff()}
            onSelectFile={review.selectFile}
          />
        }
        hasDiffs={review.hasReview()}
        empty={<Empty review={review} />}
        preview={
          <Show when={previewKey()} keyed>
            {(_key) => <ChangePreview review={review} path={review.activeDiff()!} diffStyle={diffStyle()} />}
          </Show>
        }
        diffStyle={diffStyle()}
        onDiffStyleChange={canSplit() ? layout.review.setDiffStyle : undefined}
        expandMode={state.expandMode()}
        onExpandModeChange={state.setExpandMode}
      />
    </div>
  )
}

/**
 * Used for both the panel's title and the sidebar's. The current mode is read from the review, so
 * the two agree. Each mode needs a translation under `session.review.mode.`.
 */
function ModeSelect(props: { review: Review }) {
  const { t } = useLanguage()
  return (
    <SelectV2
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
 * `Switch` renders the first match, so the order matters: a failure comes before the loading
 * state, and a missing repository is reported only once the diffs are ready.
 */
function Empty(props: { review: Review }) {
  const [{ t }, { params }] = [useLanguage(), useSessionLayout()]
  // Delays only the loading text. The loading branch matches from the start and stays blank until
  // then, which keeps the fallback from claiming that there are no changes too early.
  const isSlow = createDelayedPending(() => !props.review.diffsReady())
  return (
    <Switch fallback={<SessionDocumentsEmpty sessionID={params.id} fallback={<SessionReviewEmptyChangesV2 />} />}>
      <Match when={props.review.failure()}>
        <LoadFailure review={props.review} />
      </Match>
      <Match when={!props.review.diffsReady()}>
        <Show when={isSlow()}>
          <LoadingStatusV2>{t("session.review.loadingChanges")}</LoadingStatusV2>
        </Show>
      </Match>
      <Match when={!props.review.hasGit()}>
        <SessionReviewEmptyNoGitV2 pending={props.review.gitInit.pending()} onInitGit={props.review.gitInit.run} />
      </Match>
    </Switch>
  )
}

/**
 * Renders nothing without a failure, so the panel can place it above the files with no check of
 * its own.
 */
function LoadFailure(props: { review: Review }) {
  const { t } = useLanguage()
  return (
    <Show when={props.review.failure()}>
      <FailureLine onRetry={props.review.refresh}>
        {t("session.review.loadFailed", { reason: formatServerError(props.review.failure(), t) })}
      </FailureLine>
    </Show>
  )
}
