// The editable element, and its placeholder.

import { createMemo, mergeProps, onMount } from "solid-js"
import { spread } from "solid-js/web"
import { optionID } from "#renderer/kit/list/option-id.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeSuggestionID } from "#renderer/prompt/editor/machine.ts"
import { takeTextBox } from "#renderer/prompt/editor/surface/text-box.ts"
import type { PromptController } from "#renderer/prompt/editor/use-controller.ts"
import { promptLength } from "#renderer/prompt/state/parts.ts"
import "./field.css"

/**
 * The editable element is not part of the JSX. It is obtained with takeTextBox on mounting, gets
 * its attributes through spread, and is then handed to the controller.
 */
export function PromptField(props: {
  controller: PromptController
  placeholder: string
  /** Set on the editable element. */
  "data-component"?: string
}) {
  const { t } = useLanguage()
  // Shell commands are not prose, so capitalising, correcting and spell checking are turned off
  // for them.
  const isProse = () => props.controller.mode() === "normal"
  // During composition with an input method the text may not be in the parts yet. Without the
  // second condition the placeholder would lie over the characters being composed.
  const isEmpty = createMemo(() => !promptLength(props.controller.parts()) && !props.controller.surface()?.composing())
  // Assigned by the ref below, so it can be used from onMount on and not earlier.
  let field!: HTMLDivElement
  // A function, so that the attributes are computed again when the mode, the language or the
  // highlighted suggestion changes.
  const attributes = () => ({
    "data-component": props["data-component"],
    "data-slot": "editor",
    role: "textbox",
    "aria-multiline": "true",
    "aria-label": t("ui.promptInput.label"),
    "aria-placeholder": props.placeholder,
    "aria-autocomplete": "list",
    // Not undefined, which would keep what the previous page has set.
    "aria-controls": props.controller.state.popover.type === "closed" ? null : props.controller.listID,
    "aria-activedescendant": optionID(props.controller.listID, activeSuggestionID(props.controller.state)) ?? null,
    contentEditable: "true",
    autocapitalize: isProse() ? "sentences" : "off",
    autocorrect: isProse() ? "on" : "off",
    spellcheck: isProse()
  })
  onMount(() => {
    const element = takeTextBox(field)
    // mergeProps turns the function into reactive props. The last argument leaves the children
    // alone, so an update of the attributes does not touch the text in the editor.
    spread(element, mergeProps(attributes), false, true)
    // Comes last, so that the controller receives an element that is already editable and
    // labelled.
    props.controller.attach(element)
  })
  // Key and paste events bubble up from the editable element to this wrapper. The text of a first
  // message, if there is one, is shown in place of the normal placeholder.
  return (
    <div
      ref={field}
      data-component="prompt-field"
      data-mode={props.controller.mode()}
      data-departing={flag(props.controller.firstMessageText())}
      // Not delegated, so that the page's shortcuts see whether a key has been handled.
      on:keydown={(event) => props.controller.onKeyDown(event)}
      onPaste={(event) => props.controller.onPaste(event)}
    >
      <div data-slot="placeholder" aria-hidden="true" hidden={!isEmpty()}>
        {props.controller.firstMessageText() || props.placeholder}
      </div>
    </div>
  )
}
