/*
 * Lets the user write a comment and mention files in it with "@". The owner holds the text: input
 * goes out through onInput and returns as value, while createEditor keeps only the state of the
 * mention. Each input or caret move looks for a mention at the caret, whose query loads the paths
 * shown in the list. Keys go first to an open list, then to submitting or cancelling.
 */
import { createEffect, createMemo, createSignal, createUniqueId, For, on, onCleanup, Show, untrack } from "solid-js"
import { insertMention, mentionAt, type MentionQuery, type MentionSource } from "#renderer/content/comment/mention.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useFilteredList } from "#renderer/kit/list/filtered.ts"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./comment.css"

interface EditorProps {
  /**
   * Submitting reads this value and not the field, so the owner must feed each onInput back into
   * it.
   */
  value: string
  /** The text that stays if the user cancels. */
  saved?: string
  /** Names the commented lines. */
  selection: string
  submitLabel: string
  /** The editor takes the focus whenever this changes. */
  focusRequests: number
  mention?: MentionSource | undefined
  onInput: (text: string) => void
  onFocusChange: (isFocused: boolean) => void
  onCancel: () => void
  /** Called with the trimmed text, which is never empty. */
  onSubmit: (text: string) => void
}

export function LineCommentEditor(props: EditorProps) {
  let field!: HTMLTextAreaElement
  let cancelButton!: HTMLButtonElement
  const { t } = useLanguage()
  const listID = createUniqueId()
  // The elements are passed as functions because the refs are assigned only when the JSX below is
  // created.
  const editor = createEditor(
    props,
    () => field,
    () => cancelButton
  )
  const optionID = (path: string) => `${listID}-${editor.paths().indexOf(path)}`
  return (
    <div data-component="line-comment-v2" data-variant="editor">
      <textarea
        ref={field}
        data-slot="line-comment-textarea"
        value={props.value}
        placeholder={t("ui.lineComment.placeholder")}
        aria-label={t("ui.lineComment.add")}
        aria-controls={editor.active() ? listID : undefined}
        aria-activedescendant={editor.active() ? optionID(editor.active()!) : undefined}
        onInput={editor.onInput}
        onClick={editor.updateMention}
        onKeyUp={(event) => /^(Arrow(Left|Right)|Home|End)$/.test(event.key) && editor.updateMention()}
        onSelect={editor.updateMention}
        onFocus={() => props.onFocusChange(true)}
        onBlur={editor.onBlur}
        on:keydown={editor.onKeyDown}
      />
      <Show when={editor.paths().length > 0}>
        <div id={listID} role="listbox" data-slot="line-comment-mention-list" onMouseDown={keepFocus}>
          <For each={editor.paths()}>
            {(path) => (
              <div
                ref={(row) => createEffect(() => editor.active() === path && row.scrollIntoView({ block: "nearest" }))}
                id={optionID(path)}
                role="option"
                aria-selected={editor.active() === path}
                data-slot="line-comment-mention-item"
                onPointerMove={() => editor.setActive(path)}
                onClick={() => editor.choose(path)}
              >
                <FileIcon node={{ path, type: path.endsWith("/") ? "directory" : "file" }} />
                <span data-slot="line-comment-mention-file">{getFilename(path)}</span>
                <span data-slot="line-comment-mention-dir">{getDirectory(path)}</span>
              </div>
            )}
          </For>
        </div>
      </Show>
      <div data-slot="line-comment-actions" onMouseDown={keepFocus}>
        <span data-slot="line-comment-label">{props.selection}</span>
        <Button
          ref={cancelButton}
          size="compact"
          variant="ghost"
          on:keydown={(event: KeyboardEvent) => {
            // Returns to the text from Cancel. Together with cancelUnlessChanged, repeated Escapes
            // switch between the two, and only pressing Cancel discards changed text.
            if (event.key !== "Escape") return
            event.stopPropagation()
            field.focus()
          }}
          onClick={() => props.onCancel()}
        >
          {t("ui.lineComment.cancel")}
        </Button>
        <Button size="compact" variant="contrast" disabled={!props.value.trim()} onClick={editor.submit}>
          {props.submitLabel}
        </Button>
      </div>
    </div>
  )
}

function createEditor(props: EditorProps, field: () => HTMLTextAreaElement, cancelButton: () => HTMLElement) {
  const [mention, setMention] = createSignal<MentionQuery>()
  const list = useFilteredList<string>({
    // A bare "@" has an empty query and offers no paths.
    items: (query) => (query ? props.mention?.(query) : []),
    key: (path) => path,
    // The source has already matched the paths to the query, so the list must not filter them
    // again.
    skipFilter: () => true,
    onSelect: choose
  })
  // Depends on the mention as well as the list, so clearing the mention hides the paths even while
  // the list still holds them.
  const paths = () => (mention() ? list.flat() : [])
  /** Enter was pressed while the paths matched an earlier query. It chooses the first path once they are loaded. */
  let isEnterWaiting = false
  // Runs when loading ends. The flag is cleared before choosing, so one Enter chooses at most one
  // path, and untrack keeps later changes of the paths from running this again.
  createEffect(() => {
    if (list.grouped.loading || !isEnterWaiting) return
    isEnterWaiting = false
    const first = untrack(paths)[0]
    if (first) untrack(() => choose(first))
  })

  const focusRequests = createMemo(() => props.focusRequests)
  createEffect(
    on(focusRequests, () => {
      // Waits a frame before focusing. A newer request or the removal of the editor cancels the
      // frame, so a removed field isn't focused.
      const frame = requestAnimationFrame(() => {
        field().focus()
        field().parentElement?.scrollIntoView({ block: "nearest" })
      })
      onCleanup(() => cancelAnimationFrame(frame))
    })
  )

  function updateMention() {
    const { value, selectionStart, selectionEnd } = field()
    // A selected stretch of text has no single caret, so it counts as no mention and closes the
    // list.
    const found = selectionStart === selectionEnd ? mentionAt(value, selectionStart) : undefined
    setMention(found)
    list.onInput(found?.query ?? "")
  }

  function choose(path: string) {
    const query = mention()
    if (!query) return
    const { text, caret } = insertMention(field().value, query, path)
    field().value = text
    field().setSelectionRange(caret, caret)
    // Setting the field's value from code fires no input event, so the owner is told here. The
    // space inserted after the path ends the mention, which closes the list.
    onInput()
  }

  function onInput() {
    // Typing on withdraws a waiting Enter, as the query it was meant for has changed.
    isEnterWaiting = false
    props.onInput(field().value)
    updateMention()
  }

  const closeMentions = () => void setMention(undefined)

  function onBlur() {
    closeMentions()
    // When the whole window loses the focus, the field blurs but remains the document's active
    // element, so it still counts as focused.
    props.onFocusChange(document.activeElement === field())
  }
  // Covers an editor that is removed while focused, so the owner doesn't go on believing that it
  // has the focus.
  onCleanup(() => props.onFocusChange(false))

  function submit() {
    const text = props.value.trim()
    if (text) props.onSubmit(text)
  }

  /** Escape must not discard what was typed, so it focuses the Cancel button instead. */
  function cancelUnlessChanged() {
    // The comparison ignores spaces around the typed text. For a new comment, saved is missing, so
    // an empty or blank draft is cancelled at once.
    if (props.value.trim() === (props.saved ?? "")) props.onCancel()
    else cancelButton().focus()
  }

  function onKeyDown(event: KeyboardEvent) {
    // Keys of an input method are left to it, and Shift+Enter is left to the textarea, which
    // breaks the line.
    if (isComposing(event) || (event.key === "Enter" && event.shiftKey)) return
    // While paths are shown, Escape only closes them. It takes another Escape to cancel the
    // comment.
    const isChoosing = paths().length > 0
    if (event.key === "Enter" && mention() && list.grouped.loading) {
      isEnterWaiting = true
      event.preventDefault()
    } else if (isChoosing) list.onKeyDown(event)
    // Looked up before submitting or cancelling, because a field that has been removed no longer
    // has the viewer among its ancestors.
    const viewer = field().closest<HTMLElement>('[data-component="file"]')
    if (!event.defaultPrevented) {
      if (event.key === "Enter") submit()
      else if (event.key === "Escape") (isChoosing ? closeMentions : cancelUnlessChanged)()
      else return
      // Keeps the focus in the viewer, so the keyboard goes on selecting lines.
      if (!field().isConnected) viewer?.focus({ preventScroll: true })
    }
    // An Escape that bubbled further would stop the agent.
    event.preventDefault()
    event.stopPropagation()
  }

  return {
    paths,
    active: () => (mention() ? list.activeItem() : undefined),
    setActive: list.setActive,
    choose,
    onBlur,
    updateMention,
    submit,
    onInput,
    onKeyDown
  }
}

/**
 * Prevents a mouse press on the list or the buttons from blurring the field, which would close the
 * paths before the click could choose one.
 */
const keepFocus = (event: MouseEvent) => event.preventDefault()
