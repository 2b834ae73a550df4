// The message box of the classic design. It uses the same editor.

import { Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { DockShellForm, DockTray } from "#renderer/kit/panel/dock-shell.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useImagePreview } from "#renderer/prompt/attachment/preview.tsx"
import { PromptContextItems, PromptInputV2Attachments } from "#renderer/prompt/attachment/strip.tsx"
import { examples, promptPlaceholder } from "#renderer/prompt/classic/placeholder.ts"
import { PromptPopoverRow } from "#renderer/prompt/classic/popover.tsx"
import { useComposerSlots } from "#renderer/prompt/editor/slots.ts"
import { type PromptInputV2Options, usePromptInputV2Controller } from "#renderer/prompt/editor/use-controller.ts"
import { AgentControl, PromptInputV2ModelControl, VariantControl } from "#renderer/prompt/editor/view/choices.tsx"
import { PromptInputV2AddMenu, PromptInputV2SubmitButton, ShellMode } from "#renderer/prompt/editor/view/controls.tsx"
import { PromptField } from "#renderer/prompt/editor/view/field.tsx"
import { PromptDragOverlay, PromptFrame } from "#renderer/prompt/editor/view/prompt-frame.tsx"
import "./input.css"

export function PromptInput(props: PromptInputV2Options & { class?: string }) {
  const controller = usePromptInputV2Controller(props, "classic")
  const [preview, slots, language] = [useImagePreview(), useComposerSlots(), useLanguage()]
  const { t } = language
  const chosen = examples[Math.floor(Math.random() * examples.length)]

  const placeholder = () =>
    promptPlaceholder(language, {
      mode: controller.mode(),
      comments: controller.comments().length,
      example: controller.session.id ? undefined : chosen
    })

  function submit(event: SubmitEvent) {
    event.preventDefault()
    void controller.submit()
  }

  return (
    <PromptFrame
      controller={controller}
      row={PromptPopoverRow}
      emptyList={t(
        controller.state.popover.type === "context" ? "prompt.popover.emptyResults" : "prompt.popover.emptyCommands"
      )}
      data-component="prompt-composer"
    >
      <DockShellForm data-dock-border-underlay="legacy" class={props.class} onSubmit={submit}>
        <PromptContextItems
          items={controller.context()}
          active={controller.isContextActive}
          openComment={controller.openContext}
          remove={controller.removeContext}
        />
        <PromptInputV2Attachments
          tiles
          attachments={controller.attachments()}
          reading={controller.readingAttachments()}
          removeLabel={t("ui.promptInput.removeAttachment")}
          onAttachmentClick={preview}
          onAttachmentRemove={controller.removeAttachment}
        />
        <PromptField controller={controller} placeholder={placeholder()} data-component="prompt-input" />
        <div data-component="prompt-controls">
          <div data-slot="choices" hidden={controller.mode() === "shell"}>
            <PromptInputV2AddMenu controller={controller} />
          </div>
          <Dynamic component={slots.quotaControl} controller={controller} />
          <PromptInputV2SubmitButton controller={controller} />
        </div>
        <PromptDragOverlay controller={controller} />
      </DockShellForm>
      <DockTray attach="top">
        <div data-component="prompt-controls">
          <ShellMode controller={controller} />
          <div data-slot="choices">
            <AgentControl controller={controller} />
            <Show when={controller.mode() === "normal"}>
              <PromptInputV2ModelControl controller={controller} />
              <VariantControl controller={controller} />
              <Dynamic component={slots.approvalControl} />
              <Dynamic component={slots.knowledgeControl} />
            </Show>
          </div>
        </div>
      </DockTray>
    </PromptFrame>
  )
}
