// The editor in its frame, with suggestions, attachments and the bottom row.

import type { JSX } from "solid-js"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useImagePreview } from "#renderer/prompt/attachment/preview.tsx"
import { PromptContextItems, PromptInputV2Attachments } from "#renderer/prompt/attachment/strip.tsx"
import type { PromptInputV2Controller } from "#renderer/prompt/editor/use-controller.ts"
import { PromptInputV2AddMenu, PromptInputV2SubmitButton, ShellMode } from "#renderer/prompt/editor/view/controls.tsx"
import { PromptField } from "#renderer/prompt/editor/view/field.tsx"
import { SuggestionRow } from "#renderer/prompt/editor/view/popover.tsx"
import { PromptDragOverlay, PromptFrame } from "#renderer/prompt/editor/view/prompt-frame.tsx"
import "./input.css"

interface PromptInputV2Props {
  controller: PromptInputV2Controller
  /** The message box is placed on the border of a dock. */
  borderUnderlay?: boolean | undefined
  /**
   * Handed on to the frame's outermost element.
   */
  class?: string | undefined
  /** The controls for agent, model and approval. */
  choices: JSX.Element
  /**
   * Rendered beside the choices and not among them, so shell mode does not hide it.
   */
  quotaControl: JSX.Element
}

/**
 * Arranges the editor and its surroundings within the frame. The state stays in the controller,
 * while the caller supplies the choices and the quota control as finished elements.
 */
export function PromptInputV2(props: PromptInputV2Props) {
  // Both hooks are called while the component is set up. The preview function is passed on as it
  // is, as the click handler of the attachments.
  const [preview, { t }] = [useImagePreview(), useLanguage()]

  // Being called from the JSX, it is evaluated again when the mode or the session changes.
  function placeholder() {
    // Shell mode wins over the session: a command gets the same hint in a new session as in an
    // existing one.
    if (props.controller.mode() === "shell") return t("ui.promptInput.placeholder.shell")
    // Without a session id the next message starts a conversation, with one it is a reply.
    const key = props.controller.session.id ? "ui.promptInput.placeholder.reply" : "ui.promptInput.placeholder.normal"
    return t(key, { at: "@", slash: "/" })
  }

  // Context files and comments are both removed through removeContext, while attachments have
  // their own function. The choices are only hidden in shell mode, so an agent or model control
  // keeps its state until the mode is left. borderUnderlay becomes an attribute that is absent,
  // not "false", when unset, so a style can simply test for its presence.
  return (
    <PromptFrame
      controller={props.controller}
      row={SuggestionRow}
      emptyList={t("ui.promptInput.noMatchingItems")}
      data-component="prompt-input-v2"
      data-dock-border-underlay={props.borderUnderlay ? "v2" : undefined}
      class={props.class}
    >
      <PromptContextItems items={props.controller.contextFiles()} remove={props.controller.removeContext} />
      <PromptInputV2Attachments
        attachments={props.controller.attachments()}
        reading={props.controller.readingAttachments()}
        comments={props.controller.comments()}
        activeCommentID={props.controller.state.activeContextID}
        removeLabel={t("ui.promptInput.removeAttachment")}
        onAttachmentClick={preview}
        onAttachmentRemove={props.controller.removeAttachment}
        onCommentClick={props.controller.toggleContext}
        onCommentRemove={props.controller.removeContext}
      />
      <PromptField controller={props.controller} placeholder={placeholder()} />
      <div data-component="prompt-controls">
        <div data-slot="choices" hidden={props.controller.mode() === "shell"}>
          <PromptInputV2AddMenu controller={props.controller} />
          {props.choices}
        </div>
        <ShellMode controller={props.controller} />
        {props.quotaControl}
        <PromptInputV2SubmitButton controller={props.controller} />
      </div>
      <PromptDragOverlay controller={props.controller} />
    </PromptFrame>
  )
}
