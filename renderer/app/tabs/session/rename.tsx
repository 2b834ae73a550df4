import { onCleanup, onMount, untrack } from "solid-js"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"

/** `onClose` gets the new title, or undefined if the user has cancelled or hasn't changed it. */
export function RenameField(props: { title: string; onClose: (title: string | undefined) => void }) {
  const { t } = useLanguage()
  // The server may change the title meanwhile. This keeps the typed text, and never restores the old title unasked.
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
    // Without a focused element, an input method can't be used. The previous one may have been replaced meanwhile.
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
      // Without a `relatedTarget`, the whole window has lost the focus, and the user can continue later.
      onBlur={(event) => event.relatedTarget && commit()}
    />
  )
}
