import { onCleanup, onMount, untrack } from "solid-js"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"

/** `onClose` gets the typed title, or nothing when the user has cancelled or has changed nothing. */
export function RenameField(props: { title: string; onClose: (title: string | undefined) => void }) {
  const { t } = useLanguage()
  // The assistant may name the session meanwhile. That neither replaces what is typed, nor is it undone unasked.
  const initial = untrack(() => props.title)
  const focusedBefore = document.activeElement
  let field!: HTMLInputElement

  const commit = () => props.onClose(field.value === initial ? undefined : field.value)
  const commitOutside = ({ target }: Event) => target instanceof Node && !field.parentNode?.contains(target) && commit()

  function answerKey(event: KeyboardEvent) {
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === "Enter") commit()
    else props.onClose(undefined)
    if (focusedBefore instanceof HTMLElement) focusedBefore.focus({ preventScroll: true })
    // The tab's page may have arrived during the rename, and an input method needs a focused field.
    if (document.activeElement === document.body) focusEditor(activeEditor())
  }

  onMount(() => {
    field.focus()
    field.select()
    addEventListener("pointerdown", commitOutside, true)
  })
  onCleanup(() => removeEventListener("pointerdown", commitOutside, true))

  return (
    <input
      ref={field}
      value={initial}
      aria-label={t("session.tab.title")}
      spellcheck={false}
      on:keydown={answerKey}
      // Without a next element it is the window that has lost the focus, and the user will come back.
      onBlur={(event) => event.relatedTarget && commit()}
    />
  )
}
