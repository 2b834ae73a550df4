// Edits a path in place, for renaming a file or creating one.

import { type JSX, onCleanup } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface PathEditorProps {
  icon: JSX.Element
  value: string
  label: string
  placeholder?: string
  busy: boolean
  /** Submits when the editor loses the focus. Otherwise that cancels. */
  submitOnBlur?: boolean
  onInput: (value: string) => void
  /** The editor stays open with its text until the parent removes it. */
  onSubmit: () => unknown
  onCancel: () => void
}

export function LatexPathEditor(props: PathEditorProps) {
  const { t } = useLanguage()
  let form!: HTMLFormElement
  let input!: HTMLInputElement
  let phase: "editing" | "submitting" | "settled" = "editing"
  let isInComposition = false
  // Clicking outside triggers both a pointer event and a loss of focus, but must count once.
  let isDismissed = false
  const isIdle = () => phase === "editing" && !props.busy

  async function submit() {
    if (!isIdle() || isInComposition) return
    phase = "submitting"
    try {
      await props.onSubmit()
    } finally {
      if (phase === "submitting") phase = "editing"
    }
  }

  function cancel() {
    if (!isIdle()) return
    phase = "settled"
    props.onCancel()
  }

  function dismiss() {
    if (!isIdle() || isInComposition || isDismissed) return
    isDismissed = true
    if (props.submitOnBlur && props.value.trim()) void submit()
    else cancel()
  }

  // If the whole window loses the focus, the input remains the active element and the editor stays open.
  const dismissIfUnfocused = () => form.contains(document.activeElement) || dismiss()

  function handlePointerDown({ target }: PointerEvent) {
    if (!(target instanceof Node && form.contains(target))) dismiss()
    else if (isIdle()) isDismissed = false
  }

  function cancelOnEscape(event: KeyboardEvent) {
    if (event.key !== "Escape" || isComposing(event)) return
    event.preventDefault()
    event.stopPropagation()
    cancel()
  }

  document.addEventListener("pointerdown", handlePointerDown, true)
  onCleanup(() => {
    phase = "settled"
    document.removeEventListener("pointerdown", handlePointerDown, true)
  })

  queueMicrotask(() => {
    input.focus({ preventScroll: true })
    input.setSelectionRange(...fileNameRange(input.value))
    input.scrollIntoView({ block: "nearest" })
  })

  return (
    <form
      ref={form}
      data-slot="path-editor"
      data-takes-escape
      on:keydown={cancelOnEscape}
      onFocusIn={() => (isDismissed = false)}
      onFocusOut={({ relatedTarget }) =>
        (relatedTarget instanceof Node && form.contains(relatedTarget)) || queueMicrotask(dismissIfUnfocused)
      }
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
    >
      <TextInput
        ref={input}
        leadingIcon={props.icon}
        aria-label={props.label}
        placeholder={props.placeholder}
        spellcheck={false}
        value={props.value}
        disabled={props.busy}
        onInput={(event) => {
          isDismissed = false
          props.onInput(event.currentTarget.value)
        }}
        onCompositionStart={() => (isInComposition = true)}
        onCompositionEnd={() => {
          isInComposition = false
          dismissIfUnfocused()
        }}
      />
      <IconButton
        icon="close"
        size="small"
        variant="ghost"
        aria-label={t("quorvel.latex.renameCancel")}
        disabled={props.busy}
        onClick={cancel}
      />
    </form>
  )
}

/** Returns the range to select: the file name without folder and extension, which rarely change. */
function fileNameRange(path: string): [number, number] {
  const start = path.lastIndexOf("/") + 1
  const dot = path.lastIndexOf(".")
  return [start, dot > start ? dot : path.length]
}
