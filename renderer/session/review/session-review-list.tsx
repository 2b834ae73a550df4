// The review in the classic design, which lists the changes of all files.

import { createEffect, on, Show, untrack } from "solid-js"
import type { DiffStyle } from "#renderer/content/review/panel/choice.tsx"
import { SessionReviewTab } from "#renderer/content/review/session-review.tsx"
import { LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import {
  ChangeFailure,
  ChangeViewer,
  createChangedFile,
  NoLinesNotice
} from "#renderer/session/review/changed-file.tsx"
import { createDiffStyle } from "#renderer/session/review/diff-style.ts"
import { EmptyReview, FirstVersionOffer, LoadFailure, ReviewModeSelect } from "#renderer/session/review/parts.tsx"
import type { Review } from "#renderer/session/review/session-review-controller.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import "./session-review-panel.css"

/**
 * Lists every change at once, so there is no preview of an active file as in the panel. A file is
 * brought into view through `wantedFile`, which the list resets with `forgetWantedFile`.
 */
export default function ReviewList(props: { review: Review }) {
  // oxlint-disable-next-line solid/reactivity -- it outlives this list
  const { review } = props
  const comments = useComments()
  const { sessionKey } = useSessionLayout()
  const layout = createDiffStyle()
  // Contains the session and the source but no path, so an added or removed file updates the list
  // in place, while another session or source builds it anew. It is false until the width is
  // known, which holds back the list and its empty view.
  const key = () => layout.isMeasured() && [sessionKey(), review.source()].join("\n")

  // Only the focus is tracked. The callback also reads the comment list, and `on` leaves that
  // untracked, so adding or removing a comment does not jump to the file again.
  createEffect(
    on(comments.focus, (focus) => {
      // The effect also runs once at creation, and again after the focus is cleared, so an empty
      // focus is normal here.
      if (!focus) return
      review.focusReviewDiff(focus.file)
      // If the comment still exists, its file scrolls to it and clears the focus.
      if (!comments.list(focus.file).some(({ id }) => id === focus.id)) comments.clearFocus()
    })
  )

  // The offer and the failure stand above the list only if there are changes. `EmptyReview` shows
  // both itself otherwise, and they would appear twice without this condition.
  return (
    <div ref={layout.observe} data-component="session-review-panel">
      <Show when={review.hasReview()}>
        <FirstVersionOffer review={review} />
        <LoadFailure review={review} />
      </Show>
      <Show when={key()} keyed>
        {(_key) => (
          <SessionReviewTab
            title={<ReviewModeSelect review={review} />}
            empty={<EmptyReview review={review} />}
            diffs={review.diffs()}
            diffStyle={layout.diffStyle()}
            onDiffStyleChange={layout.setDiffStyle()}
            onViewFile={review.openFile}
            focusedFile={review.wantedFile()}
            forgetFocusedFile={review.forgetWantedFile}
          >
            {(path) => <ChangedFileLines review={review} path={path} diffStyle={layout.diffStyle()} />}
          </SessionReviewTab>
        )}
      </Show>
    </div>
  )
}

function ChangedFileLines(props: { review: Review; path: string; diffStyle: DiffStyle }) {
  const { t } = useLanguage()
  // The path is read once, so each instance belongs to one file. The last argument tells whether
  // the file is expanded. It is constantly false here, as this list has no expand mode.
  const file = untrack(() => createChangedFile(props.review, props.path, () => false))
  return (
    <>
      <ChangeFailure file={file} />
      <Show when={file.isShown()} fallback={<LinesPlaceholder />}>
        <ChangeViewer file={file} diffStyle={props.diffStyle} />
      </Show>
    </>
  )

  // Covers three cases: a load shows its text only once it is slow, a failure leaves the note
  // blank because `ChangeFailure` already reports it, and anything else explains why there are no
  // lines.
  function LinesPlaceholder() {
    return (
      <div data-slot="review-list-note">
        <Show when={file.loading()} fallback={file.failure() ? undefined : <NoLinesNotice file={file} />}>
          <Show when={file.isSlow()}>
            <LoadingStatus>{t("session.review.loadingChanges")}</LoadingStatus>
          </Show>
        </Show>
      </div>
    )
  }
}
