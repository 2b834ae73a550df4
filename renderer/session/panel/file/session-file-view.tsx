// Shows one file of the project, as a preview or as text with comments on its lines.

import { createEffect, createMemo, Match, Show, Switch, untrack } from "solid-js"
import { Dynamic } from "solid-js/web"
import type { FileContent } from "#common/records/file.ts"
import { describeEncodingDoubt } from "#renderer/content/artifact/encoding-doubt.ts"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import type { LineCommentState } from "#renderer/content/comment/comment-state.ts"
import { quoteLines } from "#renderer/content/comment/quote.ts"
import { checksum } from "#renderer/kit/checksum.ts"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useFileComponent } from "#renderer/platform/file-component.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createScrollSync } from "#renderer/session/panel/file/scroll.ts"
import { decodeFileText } from "#renderer/session/panel/file/text.ts"
import { Failure, Loading, Note } from "#renderer/session/panel/notices.tsx"
import { useLineComments } from "#renderer/session/review/comments.ts"
import type { Review } from "#renderer/session/review/session-review-controller.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useInterfaceSlots } from "#renderer/state/slots.ts"

interface FileViewProps {
  path: string
  review: Pick<Review, "commentStateOf">
}

/** `path` must not change. While the file is read again, or if that fails, the last content stays visible. */
export function SessionFileView(props: FileViewProps) {
  // The hooks run once during setup. `language` is kept whole because `describeEncodingDoubt`
  // takes the object, while the markup only needs `t`.
  const file = useFile()
  const slots = useInterfaceSlots()
  const language = useLanguage()
  const { t } = language
  const comments = useComments()
  // Both props are read once, outside tracking, because the comment state below is created for
  // this one path and isn't rebuilt later.
  const { path, review } = untrack(() => ({ ...props }))
  // The state belongs to the file's tab. The same object goes to `Source` with or without a
  // preview around it, and `wantsSource` reads its draft.
  const commentState = review.commentStateOf(file.tab(path), {
    // Stored with the file, because the command "add selection to the prompt" reads it there.
    selected: () => file.selectedLines(path),
    // Writes to the store that `selected` reads, so there is no second copy of the selection to
    // keep in step.
    setSelected: (range) => file.setSelectedLines(path, range)
  })
  /** The preview can't show a comment at its line. */
  const wantsSource = () => comments.focus()?.file === path || commentState.draft().trim() !== ""
  // `artifactKind` may return undefined. The empty string then stands in for it and matches
  // neither kind.
  const isPlain = () => ["code", "text"].includes(artifactKind(props.path) ?? "")
  // Reads from the file store on each call, so the two memos below run again when the stored
  // content changes.
  const loadedContent = () => file.get(props.path)?.content
  // Undefined until something has been loaded. The memo decodes once per loaded content, although
  // the effect and several conditions of the markup read it.
  const content = createMemo(() => {
    const loaded = loadedContent()
    return loaded && decodeFileText(props.path, loaded)
  })
  // Looks at the content as it was loaded, because decoding returns a new object with only the
  // type and the text, which no longer tells how the file was encoded.
  const encodingDoubt = createMemo(() => {
    const loaded = loadedContent()
    return loaded && describeEncodingDoubt(language, props.path, loaded)
  })
  // Code needs no preview, which would show the same lines without the comments.
  const needsNoPreview = () => isPlain() && content()?.type === "text"
  // Loads the file again if its content was evicted from the cache.
  createEffect(() => content() || void file.load(props.path))

  // `Switch` shows the first condition that holds, so the order counts. Omitted content comes
  // first, since its text may be empty too, and the blank text comes before the general case,
  // which it would also meet. The error comes last: a failed reload shows it only if no earlier
  // content is left. With `keyed`, the inner `Show` passes the presentation itself instead of an
  // accessor, so it can be used as a component.
  return (
    <Switch fallback={<Loading />}>
      <Match when={content()?.omittedSize !== undefined}>
        <Note>{t("quorvel.artifact.size")}</Note>
      </Match>
      {/* The server returns an empty text for a missing file, too. */}
      <Match when={content()?.content === ""}>
        <Note>{t("session.files.blank")}</Note>
      </Match>
      <Match when={content()}>
        {(content) => (
          <div data-slot="side-panel-file">
            <Show when={encodingDoubt()}>{(doubt) => <Note>{doubt()}</Note>}</Show>
            <Show
              when={!needsNoPreview() && slots.filePresentation}
              keyed
              fallback={<Source path={path} state={commentState} content={content()} />}
            >
              {(Presentation) => (
                <Presentation path={props.path} content={content()} wantsSource={wantsSource()}>
                  <Source path={path} state={commentState} content={content()} />
                </Presentation>
              )}
            </Show>
          </div>
        )}
      </Match>
      <Match when={file.get(props.path)?.error}>
        {(reason) => (
          <Failure onRetry={() => void file.load(props.path)}>
            {t("session.files.loadFailed", { reason: reason() })}
          </Failure>
        )}
      </Match>
    </Switch>
  )
}

/**
 * Shows the text with its line comments and keeps the scroll position of the file's tab. It gets
 * the decoded content from `SessionFileView`, and stands either alone or as the child of a
 * preview.
 */
function Source(props: { path: string; state: LineCommentState; content: FileContent }) {
  const file = useFile()
  const viewer = useFileComponent()
  const { view } = useSessionLayout()
  const { t } = useLanguage()
  // Content that isn't text gives an empty string here. The viewer still receives it in full
  // through `media.current`.
  const contents = createMemo(() => (props.content.type === "text" ? props.content.content : ""))
  // The key is derived from the text, so equal text keeps its key when the file is read again, and
  // changed text gets a new one.
  const text = createMemo(() => ({ name: props.path, contents: contents(), cacheKey: checksum(contents()) }))
  // Read once, because the tab, the scroll sync and the comments below are set up for a single
  // file.
  const { path, state } = untrack(() => ({ ...props }))
  const tab = file.tab(path)
  // The saved position is read once at the start. Later positions go to whatever `view()` returns
  // at that moment.
  const scroll = createScrollSync(view().scroll(tab), (position) => view().setScroll(tab, position))
  // Accepts both kinds of line ends: "a\r\nb" gives "a" and "b", without a carriage return that
  // would end up in quotes. A final line break adds an empty last line.
  const lines = () => contents().split(/\r?\n/)
  const comments = useLineComments({
    path,
    origin: "file",
    // Takes the lines at the time of the call, so a quote matches the text that is shown then.
    quote: (range) => quoteLines(lines(), range),
    lines,
    state
  })

  // A line that the comments want goes before the saved one, so opening a comment isn't overridden
  // by the old scroll position. The offset itself is restored only in `onLoad`.
  return (
    <ScrollView class="file-source" viewportRef={scroll.setViewport} onScroll={scroll.handleScroll}>
      <Dynamic
        component={viewer}
        mode="text"
        file={text()}
        {...comments}
        wantedLine={comments.wantedLine ?? scroll.savedLine()}
        media={{
          mode: "auto",
          path: props.path,
          current: props.content,
          onLoad: scroll.restoreOffset,
          // Only a failed SVG raises a toast. Failures of other kinds are ignored here.
          onError: ({ kind }) =>
            kind === "svg" && showToast({ variant: "error", title: t("toast.file.loadFailed.title") })
        }}
      />
    </ScrollView>
  )
}
