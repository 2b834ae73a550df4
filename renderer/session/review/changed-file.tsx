// One changed file, shown as a diff or as an image, with comments. Used by the reviews of both designs.

import { createMemo, Show } from "solid-js"
import { linesOfDiff, quoteDiff } from "#renderer/content/comment/quote.ts"
import { mediaKindFromPath } from "#renderer/content/file/media-source.ts"
import Viewer from "#renderer/content/file/viewer.tsx"
import type { DiffStyle } from "#renderer/content/review/panel/choice.tsx"
import { ReviewNotice } from "#renderer/content/review/panel/empty.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { createDelayedPending } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { FailureLine } from "#renderer/session/page/failure.tsx"
import { useLineComments } from "#renderer/session/review/comments.ts"
import { isBinary, lacksLines } from "#renderer/session/review/data/change.ts"
import { createShownDiff } from "#renderer/session/review/data/shown-diff.ts"
import type { Review } from "#renderer/session/review/session-review-controller.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"

type ChangedFile = ReturnType<typeof createChangedFile>

/**
 * Call this while a component or another reactive owner is being set up, because it creates memos
 * and effects. `path` is read once, so another file needs another call, and it must already be
 * listed in `review.diffs()`: `createShownDiff` reads the patch of its record at once.
 */
export function createChangedFile(review: Review, path: string, isExpanded: () => boolean) {
  const sdk = useSDK()
  const diff = createShownDiff(review, path)
  const { change, fileDiff, loading, failure } = diff
  // Reads the diff at the time of the call, so a quote matches the lines now shown, even after the
  // whole file has replaced the first part.
  const quote = (range: SelectedLineRange) => quoteDiff(fileDiff(), range)
  const lines = () => linesOfDiff(fileDiff())
  // Decided once from the path alone. A path without a media kind becomes an empty string, which
  // matches neither word.
  const isMedia = /image|audio/.test(mediaKindFromPath(path) ?? "")
  // If unchanged lines are shown too, waits for the whole file, because the changes would move when it arrives.
  const hasLines = createMemo(
    (had) => fileDiff().hunks.length > 0 && (had || !isExpanded() || !fileDiff().isPartial || !loading())
  )
  // A new object for each change of the file, which makes the viewer read the image again.
  const media = createMemo(() => ({
    path,
    deleted: change().status === "deleted",
    readFile: async () => (await sdk().client.file.read({ path })).data
  }))
  // The spread passes on `retry` and the accessors of the shown diff, on which the components
  // below rely.
  return {
    ...diff,
    path,
    isExpanded,
    isSlow: createDelayedPending(loading),
    exists: () => change().status !== "deleted",
    openFile: () => review.openFile(path),
    /** Whether there is something to show. More may follow. */
    isShown: () => isMedia || hasLines(),
    // True once a modified file has finished loading without an error and its diff still lacks the
    // lines between the changes, as can happen when the server omits the text of the file for its
    // size. A failed read is excluded because `ChangeFailure` reports it.
    staysPartial: () => !isMedia && change().status === "modified" && fileDiff().isPartial && !loading() && !failure(),
    media: () => (isMedia ? media() : undefined),
    comments: useLineComments({ path, origin: "review", quote, lines, state: review.commentStateOfChange(path) })
  }
}

/**
 * The comment props are spread last, so they win over any prop of the same name above them.
 */
export const ChangeViewer = (props: { file: ChangedFile; diffStyle: DiffStyle }) => (
  <Viewer
    mode="diff"
    fileDiff={props.file.fileDiff()}
    diffStyle={props.diffStyle}
    expandUnchanged={props.file.isExpanded()}
    media={props.file.media()}
    {...props.file.comments}
  />
)

/**
 * Can appear together with a diff: if only the text of the file can't be read, the changes from
 * the patch are still shown and `failure` is set as well.
 */
export function ChangeFailure(props: { file: ChangedFile }) {
  const { t } = useLanguage()
  return (
    <Show when={props.file.failure()}>
      <FailureLine onRetry={props.file.retry}>
        {t("session.review.fileFailed", { reason: formatServerError(props.file.failure(), t) })}
      </FailureLine>
    </Show>
  )
}

export function NoLinesNotice(props: { file: ChangedFile }) {
  const { t } = useLanguage()
  // The order matters, because `isBinary` also accepts an empty patch. With 3 additions and an
  // empty patch the reason is "large"; with no counted lines and an empty patch it is "binary"; a
  // patch that has no counted lines but some other text, not about binary files, gives "same".
  function reason() {
    const change = props.file.change()
    return lacksLines(change) ? "large" : isBinary(change) ? "binary" : "same"
  }
  return (
    <ReviewNotice
      icon={<Icon name="file" size="large" />}
      title={t("session.review.noLines")}
      description={t(`session.review.noLines.${reason()}`)}
    >
      <Show when={props.file.exists()}>
        <Button size="small" onClick={props.file.openFile}>
          {t("session.review.openFile")}
        </Button>
      </Show>
    </ReviewNotice>
  )
}
