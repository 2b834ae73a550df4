// The changes of one file, open to comments.

import { createMemo, Match, Show, Switch, untrack } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { createDelayedPending, LoaderV2, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { FileIcon } from "#renderer/kit/icon/file/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { ScrollView } from "#renderer/kit/scroll/view.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { quoteDiff } from "#renderer/review/comment/quote.ts"
import { DiffChangesCounts } from "#renderer/review/diff/changes.tsx"
import { mediaKindFromPath } from "#renderer/review/file/media/source.ts"
import Viewer from "#renderer/review/file/viewer.tsx"
import { ReviewNotice } from "#renderer/review/panel/empty.tsx"
import { SessionFilePanelV2Empty } from "#renderer/review/panel/shell.tsx"
import type { DiffStyle } from "#renderer/review/panel/view.tsx"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { FailureLine } from "../page/failure.tsx"
import { isBinary, lacksLines } from "./change.ts"
import { useLineComments } from "./comments.ts"
import type { Review } from "./controller.ts"
import { createShownDiff } from "./shown-diff.ts"
import "./preview.css"

/** Is made anew for each file. */
export function ChangePreview(props: { review: Review; path: string; diffStyle: DiffStyle }) {
  // The path and the review are fixed for the life of this component, so a new path needs a new
  // instance. `diffStyle` is read from `props` in the JSX instead, because it may change while the
  // same file is shown.
  const { review, path } = untrack(() => ({ ...props }))
  const [sdk, { t }] = [useSDK(), useLanguage()]
  const { change, fileDiff, loading, failure, retry } = createShownDiff(review, path)
  const isSlow = createDelayedPending(loading)
  // Reads the diff when it is called, so a quote comes from the lines as they are then, not from
  // those at creation.
  const quote = (range: SelectedLineRange) => quoteDiff(fileDiff(), range)
  // The note comes from the review rather than from this component, which is discarded when
  // another file is shown.
  const comments = useLineComments({ path, origin: "review", quote, note: review.noteOf(path) })
  const isExpanded = () => review.panelState.expandMode() === "expand"
  // True when loading has ended without a failure and the diff of a modified file is still
  // partial. Expanding cannot reveal the remaining lines then, so a note says so. Added and
  // deleted files never get this note.
  const staysPartial = () => change().status === "modified" && fileDiff().isPartial && !loading() && !failure()
  // With all lines shown, the changes alone would jump away a moment later.
  const hasLines = createMemo(
    (had) => fileDiff().hunks.length > 0 && (had || !isExpanded() || !fileDiff().isPartial || !loading())
  )
  // Hides both buttons that open the file, since a deleted file has nothing to open.
  const exists = () => change().status !== "deleted"
  // A plain value is enough because the path is fixed. A path without a media kind becomes an
  // empty string, which matches neither word.
  const isMedia = /image|audio/.test(mediaKindFromPath(path) ?? "")
  // Made anew with each change of the file, which reads the picture again.
  const media = createMemo(() => ({
    path,
    deleted: change().status === "deleted",
    // Nothing is read here. The viewer gets the function, and `sdk()` is evaluated when it is
    // called, so the request uses the SDK that is current at that moment.
    readFile: async () => (await sdk().client.file.read({ path })).data
  }))
  // The checks run in order, so a change that both lacks its lines and is binary is reported as
  // "large". The result completes a translation key, for example `session.review.noLines.large`.
  // It is "same" when neither check applies.
  const reason = () => (lacksLines(change()) ? "large" : isBinary(change()) ? "binary" : "same")

  // The first match wins. Media goes to the viewer even with no hunks, as a picture has no lines.
  // When expanded, a partial diff that is still loading has no `hasLines` yet and falls to the
  // loading branch. Once lines have been shown, `had` keeps them in place during later loads, with
  // a loader in the header, as long as there are hunks. A failure without lines matches no branch,
  // which leaves only the failure line above.
  return (
    <section data-component="review-preview" aria-label={path}>
      <header>
        <FileIcon node={{ path, type: "file" }} />
        <span data-slot="review-preview-path" title={path}>
          <b>{getFilename(path)}</b> {getDirectory(path)}
        </span>
        <Show when={isSlow() && hasLines()}>
          <LoaderV2 aria-hidden={false} role="status" aria-label={t("session.review.loadingChanges")} />
        </Show>
        <span data-slot="review-preview-status" data-status={change().status}>
          {t(`session.review.status.${change().status}`)}
        </span>
        <DiffChangesCounts changes={change()} />
        <Show when={exists()}>
          <ToolButton icon="open-file" label={t("session.review.openFile")} onClick={() => review.openFile(path)} />
        </Show>
      </header>
      <Show when={failure()}>
        <FailureLine onRetry={retry}>
          {t("session.review.fileFailed", { reason: formatServerError(failure(), t) })}
        </FailureLine>
      </Show>
      <Switch>
        <Match when={isMedia || hasLines()}>
          <Show when={isExpanded() && !isMedia && staysPartial()}>
            <p data-slot="review-preview-note">{t("session.review.partial")}</p>
          </Show>
          <ScrollView>
            <Viewer
              mode="diff"
              fileDiff={fileDiff()}
              diffStyle={props.diffStyle}
              expandUnchanged={isExpanded()}
              media={isMedia ? media() : undefined}
              {...comments}
            />
          </ScrollView>
        </Match>
        <Match when={loading()}>
          <SessionFilePanelV2Empty>
            <Show when={isSlow()}>
              <LoadingStatusV2>{t("session.review.loadingChanges")}</LoadingStatusV2>
            </Show>
          </SessionFilePanelV2Empty>
        </Match>
        <Match when={!failure()}>
          <SessionFilePanelV2Empty>
            <ReviewNotice
              icon={<Icon name="file" size="large" />}
              title={t("session.review.noLines")}
              description={t(`session.review.noLines.${reason()}`)}
            >
              <Show when={exists()}>
                <Button size="small" onClick={() => review.openFile(path)}>
                  {t("session.review.openFile")}
                </Button>
              </Show>
            </ReviewNotice>
          </SessionFilePanelV2Empty>
        </Match>
      </Switch>
    </section>
  )
}
