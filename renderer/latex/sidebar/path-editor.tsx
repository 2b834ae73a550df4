// A path that is typed in place, for a new name or a new file.

import { type JSX, onCleanup } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { TextInputV2 } from "#renderer/kit/control/field/text-input.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface PathEditorProps {
  icon: JSX.Element
  value: string
  label: string
  placeholder?: string
  busy: boolean
  /** Without it, leaving the editor cancels. */
  submitOnBlur?: boolean
  onInput: (value: string) => void
  /** The editor stays, with its text, until its owner removes it. */
  onSubmit: () => unknown
  onCancel: () => void
}

export function LatexPathEditor(props: PathEditorProps) {
  const { t } = useLanguage()
  let form!: HTMLFormElement
  let input!: HTMLInputElement
  let phase: "editing" | "submitting" | "settled" = "editing"
  let isInComposition = false
  // One departure is reported twice, as a press outside and as a loss of focus.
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

  // When the window loses the focus, the input remains the active element and the editor stays.
  const dismissIfLeft = () => form.contains(document.activeElement) || dismiss()

  function pressed({ target }: PointerEvent) {
    if (!(target instanceof Node && form.contains(target))) dismiss()
    else if (isIdle()) isDismissed = false
  }

  function cancelOnEscape(event: KeyboardEvent) {
    if (event.key !== "Escape" || isComposing(event)) return
    event.preventDefault()
    event.stopPropagation()
    cancel()
  }

  document.addEventListener("pointerdown", pressed, true)
  onCleanup(() => {
    phase = "settled"
    document.removeEventListener("pointerdown", pressed, true)
  })

  queueMicrotask(() => {
    input.focus({ preventScroll: true })
    input.setSelectionRange(...nameIn(input.value))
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
        (relatedTarget instanceof Node && form.contains(relatedTarget)) || queueMicrotask(dismissIfLeft)
      }
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
    >
      <TextInputV2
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
          dismissIfLeft()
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

/** Where the name stands that is to be typed over: a new one would rarely change the folder or the ending too. */
function nameIn(path: string): [number, number] {
  const [start, dot] = [path.lastIndexOf("/") + 1, path.lastIndexOf(".")]
  return [start, dot > start ? dot : path.length]
}
