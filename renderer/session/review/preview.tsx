// The changes of one file, open to comments.

import { createEffect, createMemo, createSignal, Match, on, onCleanup, Show, Switch, untrack } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { FileIcon } from "#renderer/kit/icon/file/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { ScrollView } from "#renderer/kit/scroll/view.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { quoteDiff } from "#renderer/review/comment/quote.ts"
import { DiffChangesCounts } from "#renderer/review/diff/changes.tsx"
import { fileDiffFromPatch } from "#renderer/review/diff/patch.ts"
import { mediaKindFromPath } from "#renderer/review/file/media/source.ts"
import Viewer from "#renderer/review/file/viewer.tsx"
import { ReviewNotice } from "#renderer/review/panel/empty.tsx"
import { SessionFilePanelV2Empty } from "#renderer/review/panel/shell.tsx"
import type { DiffStyle } from "#renderer/review/panel/view.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { FailureLine } from "../page/failure.tsx"
import { type Change, isBinary, lacksLines } from "./change.ts"
import { useLineComments } from "./comments.ts"
import type { Review } from "./review.tsx"
import "./preview.css"

/** Is made anew for each file. */
export function ChangePreview(props: { review: Review; path: string; diffStyle: DiffStyle }) {
  const { review, path } = untrack(() => ({ ...props }))
  const [sdk, { t }] = [useSDK(), useLanguage()]
  const { change, loading, failure, retry } = createCompleteChange(review, path)
  const isSlow = createDelayedPending(loading)
  const fileDiff = createMemo(() => fileDiffFromPatch(path, change().patch, { partial: change().partial }))
  const quote = (range: Parameters<typeof quoteDiff>[1]) => quoteDiff(fileDiff(), range)
  const comments = useLineComments({ path: () => path, origin: "review", quote, note: review.noteOf(path) })
  const exists = () => change().status !== "deleted"
  const isMedia = /image|audio/.test(mediaKindFromPath(path) ?? "")
  const media = createMemo(() => ({
    path,
    deleted: change().status === "deleted",
    readFile: async () => (await sdk().client.file.read({ path })).data
  }))
  const reason = () => (lacksLines(change()) ? "large" : isBinary(change()) ? "binary" : "same")

  return (
    <section data-component="review-preview" aria-label={path}>
      <header>
        <FileIcon node={{ path, type: "file" }} />
        <span data-slot="review-preview-path" title={path}>
          <b>{getFilename(path)}</b> {getDirectory(path)}
        </span>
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
        <Match when={isMedia || fileDiff().hunks.length > 0}>
          <ScrollView>
            <Viewer
              mode="diff"
              fileDiff={fileDiff()}
              diffStyle={props.diffStyle}
              expandUnchanged={review.panelState.expandMode() === "expand"}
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

/** The listed lines show at once, and the rest of the file follows. After a later change the old lines stay till then. */
function createCompleteChange(review: Review, path: string) {
  const find = () => review.diffs().find(({ file }) => file === path)
  const listed = createMemo<Change>((known) => find() ?? known, untrack(find)!)
  const [change, setChange] = createSignal(untrack(() => review.completed(listed()) ?? listed()))
  const [loading, setLoading] = createSignal(false)
  const [failure, setFailure] = createSignal<unknown>()
  const [attempt, retry] = createSignal(undefined, { equals: false })

  async function load(next: Change) {
    let isCurrent = true
    onCleanup(() => (isCurrent = false))
    setFailure(undefined)
    const hasMore = lacksLines(next) || (next.partial && next.additions + next.deletions > 0)
    const known = hasMore ? review.completed(next) : next
    setLoading(!known)
    const whole =
      known ??
      (await review.complete(next).catch((error: unknown) => {
        console.warn("[session-review] failed to load the diff of a file", { path, error })
        if (isCurrent) setFailure(() => error)
        return next
      }))
    if (!isCurrent) return
    setChange(whole)
    setLoading(false)
  }

  createEffect(on([listed, attempt], ([next]) => void load(next)))
  return { change, loading, failure, retry: () => retry() }
}
