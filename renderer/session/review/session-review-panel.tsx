/*
 * Shows the review as a sidebar of changed files and a preview of the active one. State that must
 * outlive the panel, such as the chosen file and the expand mode, is held by the review, and the
 * panel only reads it and passes choices back. The measured width, less the sidebar, decides
 * between one and two columns and holds back the preview until it is known. Choosing a file
 * changes the active path, which changes the preview's key and so creates a new `ChangePreview`
 * with its own file state.
 */
import { createEffect, Match, on, Show, Switch, untrack } from "solid-js"
import { DiffChangesCounts } from "#renderer/content/diff/changes.tsx"
import { ReviewPanelSidebar } from "#renderer/content/review/panel/changed-files.tsx"
import type { DiffStyle } from "#renderer/content/review/panel/choice.tsx"
import { SessionReviewPanel } from "#renderer/content/review/panel/review-panel.tsx"
import { SessionFilePanelEmpty } from "#renderer/content/review/panel/shell.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Loader, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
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
import "./preview.css"

export default function ReviewPanel(props: { review: Review }) {
  // oxlint-disable-next-line solid/reactivity -- it outlives this panel
  const { review } = props
  const state = review.panelState
  const comments = useComments()
  const { sessionKey } = useSessionLayout()
  // Passed as a function so that opening, closing or resizing the sidebar is tracked. With 840
  // pixels and a sidebar of 300, 540 remain and the diff is unified. At 900 there are 600, which
  // passes the minimum of 560.
  const layout = createDiffStyle(() => (state.sidebarOpened() ? state.sidebarWidth() : 0))
  // Joins everything that identifies a preview, so a change of session, source or path replaces
  // it. An edit to the same file leaves the key alone and updates the preview in place. The value
  // is falsy without an active file, which is what makes the `!` on the path below valid.
  const previewKey = () =>
    layout.isMeasured() && review.activeDiff() && [sessionKey(), review.source(), review.activeDiff()].join("\n")

  // Tracks the focus alone, so a file that the user picks afterwards stays selected. An empty
  // focus leaves the selection as it is.
  createEffect(on(comments.focus, (focus) => focus && review.selectFile(focus.file)))

  // The counts cover all changes, while `files` may be narrowed by the sidebar's filter.
  // `hasDiffs` ignores the filter too, so a filter that matches nothing does not bring up the
  // empty view. The offer and the failure are placed here only if there are changes, because
  // `EmptyReview` contains both.
  return (
    <div ref={layout.observe} data-component="session-review-panel">
      <Show when={review.hasReview()}>
        <FirstVersionOffer review={review} />
        <LoadFailure review={review} />
      </Show>
      <SessionReviewPanel
        files={review.files()}
        activeFile={review.activeDiff()}
        onSelectFile={review.selectFile}
        title={<ReviewModeSelect review={review} />}
        stats={<DiffChangesCounts changes={review.diffs()} />}
        sidebarOpen={state.sidebarOpened()}
        sidebar={
          <ReviewPanelSidebar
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

/** `path` must not change. Use a keyed component to show another file. */
function ChangePreview(props: { review: Review; path: string; diffStyle: DiffStyle }) {
  // Copies the props without tracking them, in line with the fixed path. `diffStyle` is left out
  // and read from `props` below, so a switch between one and two columns reaches the existing
  // viewer.
  const { review, path } = untrack(() => ({ ...props }))
  // The expand mode is passed as a function, so switching it affects the file already shown
  // without a new instance.
  const file = createChangedFile(review, path, () => review.panelState.expandMode() === "expand")
  const { t } = useLanguage()

  // Lines that can be shown win over the loading state, so a reload keeps them visible and only
  // adds a loader to the header once it is slow. Without lines, the loading branch comes next and
  // stays blank until the load is slow. The notice that there are no lines requires that loading
  // has ended without a failure. After a failure no branch matches, and `ChangeFailure` alone
  // explains the empty space.
  return (
    <section data-component="review-preview" aria-label={path}>
      <header>
        <FileIcon node={{ path, type: "file" }} />
        <span data-slot="review-preview-path" title={path}>
          <b>{getFilename(path)}</b> {getDirectory(path)}
        </span>
        <Show when={file.isSlow() && file.isShown()}>
          <Loader aria-hidden={false} role="status" aria-label={t("session.review.loadingChanges")} />
        </Show>
        <span data-slot="review-preview-status" data-status={file.change().status}>
          {t(`session.review.status.${file.change().status}`)}
        </span>
        <DiffChangesCounts changes={file.change()} />
        <Show when={file.exists()}>
          <ToolButton icon="open-file" label={t("session.review.openFile")} onClick={file.openFile} />
        </Show>
      </header>
      <ChangeFailure file={file} />
      <Switch>
        <Match when={file.isShown()}>
          <Show when={file.isExpanded() && file.staysPartial()}>
            <p data-slot="review-preview-note">{t("session.review.partial")}</p>
          </Show>
          <ScrollView>
            <ChangeViewer file={file} diffStyle={props.diffStyle} />
          </ScrollView>
        </Match>
        <Match when={file.loading()}>
          <SessionFilePanelEmpty>
            <Show when={file.isSlow()}>
              <LoadingStatus>{t("session.review.loadingChanges")}</LoadingStatus>
            </Show>
          </SessionFilePanelEmpty>
        </Match>
        <Match when={!file.failure()}>
          <SessionFilePanelEmpty>
            <NoLinesNotice file={file} />
          </SessionFilePanelEmpty>
        </Match>
      </Switch>
    </section>
  )
}
