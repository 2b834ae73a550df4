// Comments on the lines of one file or diff. Nothing is stored here: the owner keeps the comments and passes them back.

import { type Accessor, batch, Show } from "solid-js"
import {
  createLineCommentAnnotationRenderer,
  createLineCommentAnnotations,
  DRAFT,
  type LineComment
} from "#renderer/content/comment/annotations.ts"
import type { LineCommentState } from "#renderer/content/comment/comment-state.ts"
import { LineCommentView, ReviewCommentMenu } from "#renderer/content/comment/comment.tsx"
import { LineCommentEditor } from "#renderer/content/comment/editor.tsx"
import { createHoverCommentUtility } from "#renderer/content/comment/gutter.ts"
import type { MentionSource } from "#renderer/content/comment/mention.ts"
import type { Quote } from "#renderer/content/comment/quote.ts"
import type { FileOptions, LinePlace } from "#renderer/content/file/props.ts"
import { lineInSelectedRange, rangeBetween } from "#renderer/content/file/selection/range.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

/**
 * It has no id, unlike a saved comment.
 */
export interface NewLineComment extends Pick<LineComment, "comment" | "selection"> {
  /** The lines as they were when the user began to write. */
  quote: Quote
}

/**
 * What the controller needs from the component that keeps the comments. All changes go out through
 * the three callbacks and come back through `comments`.
 */
interface LineCommentOwner {
  state: LineCommentState
  comments: Accessor<readonly LineComment[]>
  mention?: MentionSource | undefined
  quote: (range: SelectedLineRange) => Quote
  onSubmit: (comment: NewLineComment) => void
  onUpdate: (comment: LineComment) => void
  onDelete: (comment: LineComment) => void
}

/** Returns props for the viewer. */
export function createLineCommentController(owner: LineCommentOwner) {
  const { state } = owner
  const { t } = useLanguage()
  // While a draft is open, `commenting` gives its lines, and the draft is listed after the saved
  // comments.
  const annotations = createLineCommentAnnotations(owner.comments, state.commenting)
  // A comment's element is built once per key, so it gets the id and looks up the current comment
  // itself.
  const renderAnnotation = createLineCommentAnnotationRenderer(annotations, (key) =>
    key === DRAFT ? <CommentDraft {...owner} /> : <SavedComment {...owner} id={key} />
  )

  function commentOn(line: LinePlace) {
    // While a saved comment is open, the selection shows that comment's lines, not a choice for a
    // new one.
    const selected = state.opened() ? null : state.selected()
    const isInside = selected && lineInSelectedRange(selected, line.lineNumber, line.side)
    openDraft(isInside ? selected : rangeBetween(line, line))
  }

  // A stray click on a line number, or selecting words to copy them, must not discard what was typed.
  const openDraft = (range: SelectedLineRange) =>
    state.editing() && hasUnsavedText(owner) ? returnToDraft() : state.openDraft(range, owner.quote(range))

  // Gives up a draft of nothing but blanks. The lines are read after that, so the selection
  // follows whatever draft is left, or is cleared.
  function returnToDraft() {
    if (!state.draft().trim()) state.cancelDraft()
    state.select(state.commenting())
  }

  return {
    enableLineSelection: true,
    enableGutterUtility: true,
    // Getters let the viewer read the current state and follow its changes; plain values would
    // stay as they were when the controller was created.
    get annotations() {
      return annotations()
    },
    get selectedLines() {
      return state.selected()
    },
    get commentedLines() {
      return owner.comments().map(({ selection }) => selection)
    },
    renderAnnotation,
    renderGutterUtility: (getHoveredLine) =>
      createHoverCommentUtility({ label: t("ui.lineComment.add"), getHoveredLine, onSelect: commentOn }),
    // A range here just moves the selection; the draft opens when the selection ends. Without a
    // range, the selection goes back to the draft's lines.
    onLineSelected: (range) => (range ? state.select(range) : returnToDraft()),
    onLineSelectionEnd: (range) => (range ? openDraft(range) : returnToDraft())
  } satisfies FileOptions<string>
}

/**
 * Tells whether leaving the editor would lose words. An edited comment is compared with its saved
 * text, a new one with an empty text. Blanks around the typed text don't count, so "typo " over a
 * saved "typo" is no change.
 */
function hasUnsavedText({ state, comments }: LineCommentOwner) {
  const saved = comments().find(({ id }) => id === state.editing())
  return Boolean(saved ?? state.commenting()) && state.draft().trim() !== (saved?.comment ?? "")
}

function CommentDraft(props: LineCommentOwner) {
  const { t } = useLanguage()
  // In one batch, so that the closing editor and the owner's new comment appear in a single
  // update.
  const submit = (comment: string, range: SelectedLineRange) =>
    batch(() => {
      // The quote taken when writing began comes first, as the file may have changed since. It is
      // read before the reset ends the draft.
      const quote = props.state.quote() ?? props.quote(range)
      props.state.reset()
      props.onSubmit({ comment, selection: { ...range }, quote })
    })
  return (
    <Show when={props.state.commenting()}>
      {(range) => (
        <LineCommentEditor
          value={props.state.draft()}
          focusRequests={props.state.focusRequests()}
          selection={formatSelectedLineLabel(range(), t)}
          mention={props.mention}
          submitLabel={t("ui.lineComment.submit")}
          onInput={props.state.setDraft}
          onFocusChange={props.state.setFocused}
          onCancel={props.state.reset}
          onSubmit={(comment) => submit(comment, range())}
        />
      )}
    </Show>
  )
}

/**
 * Finds its comment by id at every read. Editing a text leaves the annotations unchanged, so this
 * element stays and has to pick up the new text by itself.
 */
function SavedComment(props: LineCommentOwner & { id: string }) {
  const { t } = useLanguage()
  let card!: HTMLDivElement

  // A lost comment's line numbers no longer lead to its text, so they aren't shown.
  const label = ({ selection, isLost }: LineComment) =>
    isLost ? t("ui.lineComment.lost") : formatSelectedLineLabel(selection, t)

  // Returns the draft's lines or the id of the edited comment; callers just test whether there is
  // one.
  const isWriting = () => props.state.commenting() ?? props.state.editing()

  /** An opened comment keeps its lines selected when the pointer leaves. */
  function selectHovered(range: SelectedLineRange | null) {
    const opened = props.comments().find(({ id }) => id === props.state.opened())
    // While the user writes, the selection belongs to the editor and hovering must not move it.
    // Otherwise the hovered lines win over those of the opened comment.
    if (!isWriting()) props.state.select(range ?? opened?.selection ?? null)
  }

  // Passes a new object without `isLost`, so the owner has to work that out again.
  const update = ({ id, selection }: LineComment, comment: string) =>
    batch(() => {
      props.onUpdate({ id, comment, selection: { ...selection } })
      props.state.reset()
    })

  /** Moves the focus to the viewer first, as the menu's button is removed with the comment. */
  function remove(comment: LineComment) {
    card.closest<HTMLElement>('[data-component="file"]')?.focus({ preventScroll: true })
    batch(() => {
      // Deleting one comment must not throw away what is being typed in another.
      if (!isWriting()) props.state.reset()
      props.onDelete(comment)
    })
  }

  // Renders nothing once the id has left the list. New and edited comments share one draft text,
  // so the menu offers editing only while no unsaved words would be replaced.
  return (
    <Show when={props.comments().find(({ id }) => id === props.id)}>
      {(saved) => (
        <div ref={card} data-comment-id={props.id}>
          <Show
            when={props.state.editing() === props.id}
            fallback={
              <LineCommentView
                comment={saved().comment}
                selection={label(saved())}
                opened={props.state.opened() === props.id}
                onHover={(isOver) => selectHovered(isOver ? saved().selection : null)}
                onClick={() => props.state.toggleComment(props.id, saved().selection)}
                actions={
                  <ReviewCommentMenu
                    canEdit={!hasUnsavedText(props)}
                    onEdit={() => props.state.openEditor(props.id, saved().selection, saved().comment)}
                    onDelete={() => remove(saved())}
                  />
                }
              />
            }
          >
            <LineCommentEditor
              value={props.state.draft()}
              focusRequests={props.state.focusRequests()}
              selection={label(saved())}
              mention={props.mention}
              saved={saved().comment}
              submitLabel={t("common.save")}
              onInput={props.state.setDraft}
              onFocusChange={props.state.setFocused}
              onCancel={props.state.reset}
              onSubmit={(comment) => update(saved(), comment)}
            />
          </Show>
        </div>
      )}
    </Show>
  )
}

/** Names lines by the numbers that the viewer shows beside them. */
function formatSelectedLineLabel({ start, end, side, endSide = side }: SelectedLineRange, t: Translator["t"]) {
  const label = (from: number, to: number, isOld: boolean) =>
    from === to
      ? t(isOld ? "ui.lineComment.oldLine" : "ui.lineComment.line", { line: from })
      : t(isOld ? "ui.lineComment.oldLines" : "ui.lineComment.lines", { from, to })
  if (side === endSide) return label(Math.min(start, end), Math.max(start, end), side === "deletions")
  return t("ui.lineComment.span", {
    from: label(start, start, side === "deletions"),
    to: label(end, end, endSide === "deletions")
  })
}
