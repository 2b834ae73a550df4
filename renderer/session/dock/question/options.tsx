/*
 * Renders the options of the current question as radio buttons or checkboxes, followed by the
 * custom answer, which is a button or, during editing, a text field. The controller holds the
 * choice and the editing state: clicks, keys and typing call its methods, and the marks follow
 * from what it then reports. When the field closes, the parent is told, so that it can deal with
 * the lost focus.
 */
import { For, onMount, Show } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { QuestionController } from "#renderer/session/dock/question/question-controller.ts"

interface Props {
  controller: QuestionController
  /** Called when the field for a custom answer has closed, which removes the focus. */
  onCustomClosed: () => void
}

/** The options of the current question. The last one is a custom answer. */
export function QuestionOptions(props: Props) {
  const { t } = useLanguage()
  const isMultiple = () => props.controller.question().multiple === true
  const role = () => (isMultiple() ? "checkbox" : "radio")
  const choice = () => props.controller.choice()

  return (
    <div role={isMultiple() ? "group" : "radiogroup"} aria-label={props.controller.question().question}>
      <For each={props.controller.question().options}>
        {(option) => (
          <button
            type="button"
            data-slot="question-option"
            role={role()}
            aria-checked={choice().picked.includes(option.label)}
            disabled={props.controller.sending()}
            onClick={() => props.controller.pick(option.label)}
          >
            <Mark multiple={isMultiple()} picked={choice().picked.includes(option.label)} />
            <span data-slot="option-label">{option.label}</span>
            <Show when={option.description}>
              <span data-slot="option-description">{option.description}</span>
            </Show>
          </button>
        )}
      </For>
      {/* Yes-or-no questions have no custom answer: the agent may take any text as a yes, even "不要" ("don't"). */}
      <Show when={props.controller.question().custom !== false}>
        <Show when={!props.controller.state.editing} fallback={<CustomField {...props} />}>
          <button
            type="button"
            data-slot="question-option"
            data-custom="true"
            role={role()}
            aria-checked={choice().customOn}
            disabled={props.controller.sending()}
            onClick={() => props.controller.openCustom()}
            onKeyDown={(event) => {
              // Space toggles the custom answer, while a click or Enter opens its field. Without
              // preventDefault, the browser would also turn Space into a click and open the field.
              // With several answers allowed, a selected custom answer is deselected and its text
              // kept.
              if (event.key !== " ") return
              event.preventDefault()
              props.controller.toggleCustom()
            }}
          >
            <Mark multiple={isMultiple()} picked={choice().customOn} onClick={props.controller.toggleCustom} />
            <span data-slot="option-label">{t("session.question.custom")}</span>
            <span data-slot="option-description">{choice().custom || t("session.question.customPlaceholder")}</span>
          </button>
        </Show>
      </Show>
    </div>
  )
}

function CustomField(props: Props) {
  const { t } = useLanguage()
  let field!: HTMLTextAreaElement
  onMount(() => field.focus())

  // The callback is read before the action, because the action can end the editing and so remove
  // this component. It is called afterwards, when the field has already gone.
  function close(action: () => void) {
    const { onCustomClosed } = props
    action()
    onCustomClosed()
  }

  function onKeyDown(event: KeyboardEvent) {
    // During composition, Enter and Escape belong to the input method and must not close the
    // field. Combinations with Ctrl or Meta are left to other handlers.
    if (isComposing(event) || event.ctrlKey || event.metaKey) return
    // Shift+Enter falls through to the browser and starts a new line.
    if (event.key !== "Escape" && (event.key !== "Enter" || event.shiftKey)) return
    event.preventDefault()
    // Escape discards nothing either: closeCustom keeps the text and selects it unless it is
    // blank.
    close(props.controller.closeCustom)
  }

  return (
    <div
      data-slot="question-option"
      data-custom="true"
      data-editing
      onMouseDown={(event) => {
        // A press on the text itself must still place the cursor. Anywhere else in the row, the
        // default would take the focus from the field.
        if (event.target === field) return
        event.preventDefault()
        field.focus()
      }}
    >
      <Mark
        multiple={props.controller.question().multiple === true}
        picked={props.controller.choice().customOn}
        onClick={() => props.controller.question().multiple && close(props.controller.toggleCustom)}
      />
      <span data-slot="option-label">{t("session.question.custom")}</span>
      <textarea
        ref={field}
        data-slot="question-custom-input"
        rows={1}
        aria-label={t("session.question.custom")}
        placeholder={t("session.question.customPlaceholder")}
        value={props.controller.choice().custom}
        disabled={props.controller.sending()}
        onInput={(event) => props.controller.typeCustom(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
    </div>
  )
}

/**
 * Hidden from screen readers, because the button around it already reports its state through
 * aria-checked.
 */
const Mark = (props: { multiple: boolean; picked: boolean; onClick?: () => unknown }) => (
  <span
    data-slot="question-option-check"
    data-type={props.multiple ? "checkbox" : "radio"}
    data-picked={flag(props.picked)}
    aria-hidden="true"
    onClick={(event) => {
      // Without a handler, the click goes on to the option's button, which picks the option. With
      // one, it must stop here: the button would otherwise call openCustom after the toggle and
      // select the custom answer again.
      if (!props.onClick) return
      event.stopPropagation()
      props.onClick()
    }}
  >
    <Show when={props.multiple} fallback={<span data-slot="question-option-radio-dot" />}>
      <Icon name="check-small" />
    </Show>
  </span>
)
