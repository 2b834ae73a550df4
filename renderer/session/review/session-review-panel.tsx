import { createEffect, on, Show } from "solid-js"
import { DiffChangesCounts } from "#renderer/review/diff/changes.tsx"
import { ReviewPanelV2Sidebar } from "#renderer/review/panel/changed-files.tsx"
import { SessionReviewV2 } from "#renderer/review/panel/review-panel.tsx"
import { createDiffStyle } from "#renderer/session/review/diff-style.ts"
import { EmptyReview, LoadFailure, ReviewModeSelect } from "#renderer/session/review/parts.tsx"
import { ChangePreview } from "#renderer/session/review/preview.tsx"
import type { Review } from "#renderer/session/review/session-review-controller.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import "./session-review-panel.css"

export default function ReviewPanel(props: { review: Review }) {
  // oxlint-disable-next-line solid/reactivity -- it outlives this panel
  const { review } = props
  const state = review.panelState
  const [comments, { sessionKey }] = [useComments(), useSessionLayout()]
  const layout = createDiffStyle(() => (state.sidebarOpened() ? state.sidebarWidth() : 0))
  const previewKey = () =>
    layout.isMeasured() && review.activeDiff() && [sessionKey(), review.mode(), review.activeDiff()].join("\n")

  createEffect(on(comments.focus, (focus) => focus && review.selectFile(focus.file)))

  return (
    <div ref={layout.observe} data-component="session-review-panel">
      <Show when={review.hasReview()}>
        <LoadFailure review={review} />
      </Show>
      <SessionReviewV2
        files={review.files()}
        activeFile={review.activeDiff()}
        onSelectFile={review.selectFile}
        title={<ReviewModeSelect review={review} />}
        stats={<DiffChangesCounts changes={review.diffs()} />}
        sidebarOpen={state.sidebarOpened()}
        sidebar={
          <ReviewPanelV2Sidebar
            state={state}
            title={<ReviewModeSelect review={review} />}
            stats={<DiffChangesCounts changes={review.diffs()} />}
            files={review.files()}
            kinds={review.kinds()}
            active={review.activeDiff()}
            onSelectFile={review.selectFile}
          />
        }
        hasDiffs={review.hasReview()}
        empty={<EmptyReview review={review} />}
        preview={
          <Show when={previewKey()} keyed>
            {(_key) => <ChangePreview review={review} path={review.activeDiff()!} diffStyle={layout.diffStyle()} />}
          </Show>
        }
        diffStyle={layout.diffStyle()}
        onDiffStyleChange={layout.setDiffStyle()}
        expandMode={state.expandMode()}
        onExpandModeChange={state.setExpandMode}
      />
    </div>
  )
}
