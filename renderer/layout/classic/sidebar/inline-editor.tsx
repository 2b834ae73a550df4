// Renames in place: the text turns into a text field. A controller has at most one field open.

import { onCleanup, onMount, Show } from "solid-js"
import { InlineInput } from "#renderer/kit/control/field/inline-input.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { createState } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export type InlineEditorController = ReturnType<typeof createInlineEditorController>

interface InlineEditorProps {
  id: string
  /** The text that is shown while the field is closed. */
  value: () => string
  onSave: (name: string) => void
  /** Class of the field, and also of the text if that has none of its own. */
  class?: string
  displayClass?: string
  /** Overrides the controller's own state. */
  editing?: boolean
  /** Hides the events from the row behind. */
  stopPropagation?: boolean
  openOnDblClick?: boolean
}

type Save = (name: string) => void

export function createInlineEditorController() {
  /** The open field's id, or "". */
  const [editor, update] = createState({ active: "", value: "" })
  const setEditor = (change: Partial<typeof editor>) => update((draft) => Object.assign(draft, change))

  const editorOpen = (id: string) => editor.active === id
  const closeEditor = () => setEditor({ active: "", value: "" })

  function openEditor(id: string, value: string) {
    if (id) setEditor({ active: id, value })
  }

  function saveEditor(save: Save) {
    const name = editor.value.trim()
    closeEditor()
    if (name) save(name)
  }

  function editorKeyDown(event: KeyboardEvent, save: Save) {
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return
    event.preventDefault()
    if (event.key === "Enter") saveEditor(save)
    else closeEditor()
  }

  function InlineEditor(props: InlineEditorProps) {
    return (
      <Show when={props.editing ?? editorOpen(props.id)} fallback={<Text {...props} />}>
        <Field {...props} />
      </Show>
    )
  }

  const Text = (props: InlineEditorProps) => (
    <span
      ref={(element) => props.stopPropagation && stopPointerEvents(element)}
      class={props.displayClass ?? props.class}
      title={props.value()}
      on:dblclick={() => props.openOnDblClick !== false && openEditor(props.id, props.value())}
    >
      {props.value()}
    </span>
  )

  function Field(props: InlineEditorProps) {
    const { t } = useLanguage()
    let field!: HTMLInputElement
    let frame = 0
    onMount(() => {
      frame = requestAnimationFrame(() => {
        if (!field.isConnected) return
        field.focus()
        field.select()
      })
    })
    onCleanup(() => cancelAnimationFrame(frame))

    // If the whole window loses the focus, the field stays open. Another field may already be open.
    const leave = () => document.activeElement !== field && editorOpen(props.id) && closeEditor()

    return (
      <InlineInput
        ref={(element) => {
          field = element
          if (props.stopPropagation) stopPointerEvents(element)
        }}
        class={props.class}
        aria-label={t("common.rename")}
        value={editor.value}
        spellcheck={false}
        onInput={(event) => setEditor({ value: event.currentTarget.value })}
        // A native listener, so that no shortcut sees the typed keys.
        on:keydown={(event: KeyboardEvent) => {
          event.stopPropagation()
          editorKeyDown(event, props.onSave)
        }}
        onBlur={leave}
      />
    )
  }

  return {
    editor,
    editorOpen,
    editorValue: () => editor.value,
    openEditor,
    closeEditor,
    saveEditor,
    editorKeyDown,
    setEditor,
    InlineEditor
  }
}

/** Uses native listeners, as those that start a drag are native too. */
function stopPointerEvents(element: HTMLElement) {
  for (const type of ["pointerdown", "mousedown", "mouseup", "click", "dblclick", "touchstart"])
    element.addEventListener(type, (event) => event.stopPropagation(), { passive: true })
}
