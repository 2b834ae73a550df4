// The complete message box, as the pages use it.

import { createEffect, createSignal, type JSX, onCleanup, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { PictureNotice } from "#renderer/prompt/attachment/picture-notice.tsx"
import { useImagePreview } from "#renderer/prompt/attachment/preview.tsx"
import { PromptContextItems, PromptInputAttachments } from "#renderer/prompt/attachment/strip.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useComposerSlots } from "#renderer/prompt/editor/slots.ts"
import type { PromptController } from "#renderer/prompt/editor/use-controller.ts"
import { AgentControl, PromptInputModelControl, VariantControl } from "#renderer/prompt/editor/view/choices.tsx"
import { PromptInputAddMenu, PromptInputSubmitButton, ShellMode } from "#renderer/prompt/editor/view/controls.tsx"
import { PromptField } from "#renderer/prompt/editor/view/field.tsx"
import { SuggestionRow } from "#renderer/prompt/editor/view/popover.tsx"
import { PromptDragOverlay, PromptFrame } from "#renderer/prompt/editor/view/prompt-frame.tsx"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import "./composer.css"

interface Controlled {
  controller: PromptController
}

/** `--prompt-min-height` on an ancestor sets the height of the empty editor. */
export function PromptInputComposer(props: Controlled & { borderUnderlay?: boolean; class?: string }) {
  // The quota, approval and knowledge controls come from these slots. They are rendered with
  // Dynamic, so this component needs to know only which props each one takes: quota gets the
  // controller, the other two get nothing.
  const slots = useComposerSlots()
  return (
    <>
      <ImmersiveEditorButton working={props.controller.working()} />
      <MessageBox
        controller={props.controller}
        borderUnderlay={props.borderUnderlay}
        class={props.class}
        quotaControl={<Dynamic component={slots.quotaControl} controller={props.controller} />}
        choices={
          <>
            <AgentControl controller={props.controller} />
            <PromptInputModelControl controller={props.controller} />
            <VariantControl controller={props.controller} />
            <Dynamic component={slots.approvalControl} />
            <Dynamic component={slots.knowledgeControl} />
          </>
        }
      />
    </>
  )
}

/**
 * Keeps the dock informed whether the agent is working, and offers the button that enters the
 * immersive layout. The reporting runs for as long as this component is mounted, also while the
 * button itself is not shown.
 */
function ImmersiveEditorButton(props: { working: boolean }) {
  // Undefined where there is no sidebar or it has no immersive dock. Each use below goes through
  // "?.", and the button is then not rendered.
  const dock = useShellSidebar()?.immersive
  const { t } = useLanguage()
  // Runs again whenever props.working changes, so the dock follows the controller without asking
  // it.
  createEffect(() => dock?.setWorking(props.working))
  // Without this the dock would go on showing work after the message box has been removed in the
  // middle of a run.
  onCleanup(() => dock?.setWorking(false))

  // The pressed button disappears, so the focus moves to the editor, which is hidden until the document below is drawn.
  const [isEntering, setEntering] = createSignal(false)
  // Runs once per press of the button: it waits for the dock to open and then moves the focus.
  createEffect(() => {
    // Waits only while the dock is enabled but not yet expanded. If the dock has been left again
    // before it expanded, enabled() is false and the wait ends too, so the flag cannot stay set.
    if (!isEntering() || (dock?.enabled() && !dock.expanded())) return
    // Cleared before the focus moves, so that a later expansion of the dock, without a press of
    // this button, does not take the focus.
    setEntering(false)
    // In a low window this may be much later, while the user is typing in the document.
    if (!document.activeElement?.matches("input, textarea, [contenteditable]")) focusEditor(activeEditor())
  })

  // The order matters. Setting the signal runs the effect above at once, and if the dock were not
  // enabled by then, the effect would take the wait for finished and focus the editor too early.
  function enter() {
    dock?.enter()
    setEntering(true)
  }

  // Shown only while the immersive layout can be entered and is not already on. Pressing the
  // button therefore removes it.
  return (
    <Show when={dock?.available() && !dock.enabled()}>
      <Button data-action="prompt-immersive" variant="outline-accent" size="compact" onClick={enter}>
        {t("quorvel.immersive.enter")}
        <Icon name="arrow-right" size="small" />
      </Button>
    </Show>
  )
}

interface MessageBoxProps {
  controller: PromptController
  /** The message box is placed on the border of a dock. */
  borderUnderlay?: boolean | undefined
  class?: string | undefined
  /** The controls for agent, model and approval. */
  choices: JSX.Element
  /**
   * Placed outside the choices, directly before the submit button, so it stays visible in shell
   * mode.
   */
  quotaControl: JSX.Element
}

/**
 * Lays out the parts of the box inside PromptFrame. They share no state with each other directly:
 * each part reads the controller and calls back into it.
 */
function MessageBox(props: MessageBoxProps) {
  const preview = useImagePreview()
  const { t } = useLanguage()

  // Called inside the JSX, so the text follows the mode and the session. A box that gets its
  // session after the first message changes from "normal" to "reply" by itself.
  function placeholder() {
    // Checked first, because in shell mode the text is the same with or without a session.
    if (props.controller.mode() === "shell") return t("ui.promptInput.placeholder.shell")
    const key = props.controller.session.id ? "ui.promptInput.placeholder.reply" : "ui.promptInput.placeholder.normal"
    // The two trigger characters are parameters of the translated text, so they are written here
    // once for all languages.
    return t(key, { at: "@", slash: "/" })
  }

  // In shell mode the choices are hidden and not removed, so the controls in them stay mounted and
  // keep their state. ShellMode then renders its own element with the same slot name in their
  // place.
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
      <PromptInputAttachments
        attachments={props.controller.attachments()}
        reading={props.controller.readingAttachments()}
        comments={props.controller.comments()}
        activeCommentID={props.controller.state.activeContextID}
        onAttachmentClick={preview}
        onAttachmentRemove={props.controller.removeAttachment}
        onCommentClick={props.controller.toggleContext}
        onCommentRemove={props.controller.removeContext}
      />
      <PictureNotice attachments={props.controller.attachments()} selection={props.controller.model.selection} />
      <PromptField controller={props.controller} placeholder={placeholder()} />
      <div data-component="prompt-controls">
        <div data-slot="choices" hidden={props.controller.mode() === "shell"}>
          <PromptInputAddMenu controller={props.controller} />
          {props.choices}
        </div>
        <ShellMode controller={props.controller} />
        {props.quotaControl}
        <PromptInputSubmitButton controller={props.controller} />
      </div>
      <PromptDragOverlay controller={props.controller} />
    </PromptFrame>
  )
}
