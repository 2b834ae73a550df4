// The message box of the classic design. It uses the same editor.

import { Match, Show, Switch } from "solid-js"
import { Dynamic } from "solid-js/web"
import { Tag } from "#renderer/kit/display/chip.tsx"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { DockShellForm, DockTray } from "#renderer/kit/panel/dock-shell.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { PictureNotice } from "#renderer/prompt/attachment/picture-notice.tsx"
import { useImagePreview } from "#renderer/prompt/attachment/preview.tsx"
import { PromptContextItems, PromptInputAttachments } from "#renderer/prompt/attachment/strip.tsx"
import { useComposerSlots } from "#renderer/prompt/editor/slots.ts"
import type { PromptInputSuggestion } from "#renderer/prompt/editor/suggestion/suggestion-rows.ts"
import { type PromptInputOptions, usePromptController } from "#renderer/prompt/editor/use-controller.ts"
import { AgentControl, PromptInputModelControl, VariantControl } from "#renderer/prompt/editor/view/choices.tsx"
import { PromptInputAddMenu, PromptInputSubmitButton, ShellMode } from "#renderer/prompt/editor/view/controls.tsx"
import { PromptField } from "#renderer/prompt/editor/view/field.tsx"
import { PromptInputSuggestionIcon } from "#renderer/prompt/editor/view/popover.tsx"
import { PromptDragOverlay, PromptFrame } from "#renderer/prompt/editor/view/prompt-frame.tsx"
import type { PromptMode } from "#renderer/prompt/state/parts.ts"
import "./input.css"

/**
 * The form and the tray below it share one controller, which holds the text, the mode, the
 * attachments and the popover. This component keeps no state of its own apart from the example it
 * picks.
 */
export function PromptInput(props: PromptInputOptions & { class?: string }) {
  const controller = usePromptController(props, "classic")
  const preview = useImagePreview()
  const slots = useComposerSlots()
  const language = useLanguage()
  const { t } = language
  // Picked once during setup, so the placeholder doesn't jump to another example whenever it is
  // computed again. `Math.random()` stays below 1, so the index is 0, 1 or 2.
  const randomExample = examples[Math.floor(Math.random() * examples.length)]

  // This has to stay a function: it is called within the JSX, so the placeholder follows the mode,
  // the number of comments and the start of the session. Once the session has an id, no example is
  // passed and the short text is used.
  const placeholder = () =>
    promptPlaceholder(language, {
      mode: controller.mode(),
      comments: controller.comments().length,
      example: controller.session.id ? undefined : randomExample
    })

  // Without `preventDefault` the browser would submit the form itself and load a page. The result
  // of the controller's `submit` isn't awaited here.
  function submit(event: SubmitEvent) {
    event.preventDefault()
    void controller.submit()
  }

  // Shell mode changes the two rows differently. The add menu is only hidden and stays mounted,
  // while the controls for the model, variant, approval and knowledge are removed by `Show` and
  // created anew on return. The agent control lies outside that `Show` and remains. The `Dynamic`
  // elements render whatever components the composer slots provide. When a list is empty, the
  // popover type "context" gets the message about files, and other types get the one about
  // commands.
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
        <PromptInputAttachments
          tiles
          attachments={controller.attachments()}
          reading={controller.readingAttachments()}
          onAttachmentClick={preview}
          onAttachmentRemove={controller.removeAttachment}
        />
        <PictureNotice attachments={controller.attachments()} selection={controller.model.selection} />
        <PromptField controller={controller} placeholder={placeholder()} data-component="prompt-input" />
        <div data-component="prompt-controls">
          <div data-slot="choices" hidden={controller.mode() === "shell"}>
            <PromptInputAddMenu controller={controller} />
          </div>
          <Dynamic component={slots.quotaControl} controller={controller} />
          <PromptInputSubmitButton controller={controller} />
        </div>
        <PromptDragOverlay controller={controller} />
      </DockShellForm>
      <DockTray attach="top">
        <div data-component="prompt-controls">
          <ShellMode controller={controller} />
          <div data-slot="choices">
            <AgentControl controller={controller} />
            <Show when={controller.mode() === "normal"}>
              <PromptInputModelControl controller={controller} />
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

/** Short example prompts. One is chosen for each editor. */
const examples = ["polish", "outline", "check"] as const

/**
 * Chooses the text by the first case that applies, so the order of the checks is the order of
 * priority. With shell mode and two comments, the shell text is shown; with two comments in normal
 * mode, the one about comments; an example appears only when neither holds.
 */
function promptPlaceholder(
  { t }: Pick<Translator, "t">,
  state: {
    /**
     * Shell mode outranks the other two fields, which are then ignored.
     */
    mode: PromptMode
    /** The number of comments that are sent with the prompt. */
    comments: number
    /** Undefined once the conversation has begun. */
    example: (typeof examples)[number] | undefined
  }
) {
  // The sample command is the same in every language, so it is passed as it stands and not looked
  // up.
  if (state.mode === "shell") return t("prompt.placeholder.shell", { example: "git status" })
  // The key is put together from the number: 1 gives "summarizeComment" and 2 gives
  // "summarizeComments". Both must exist in the texts, and a search for the second key won't lead
  // here.
  if (state.comments > 0) return t(`prompt.placeholder.summarizeComment${state.comments > 1 ? "s" : ""}`)
  if (!state.example) return t("prompt.placeholder.simple")
  // Two lookups are nested: "polish" first becomes the translated phrase under
  // "prompt.example.polish", which is then inserted into the sentence. A new entry in `examples`
  // therefore needs a text of its own.
  return t("prompt.placeholder.normal", { example: t(`prompt.example.${state.example}`) })
}

/** A row of the "@" and "/" lists. Files are shown as paths, and commands with their origin. */
function PromptPopoverRow(props: { item: PromptInputSuggestion }) {
  const { t } = useLanguage()
  // `Switch` renders the first match, so folders have to be tested before files. A label such as
  // "docs/" ends in a separator and is shown whole, while "docs/a.md" is split into "docs/" and
  // "a.md", which can then be styled apart. Both kinds of slash count, for Windows paths. Other
  // suggestions fall back to the plain label. The tag appears only when there is an origin, but
  // the spans for the description and the keys are there even when empty.
  return (
    <>
      <PromptInputSuggestionIcon item={props.item} />
      <Switch fallback={<span data-slot="label">{props.item.label}</span>}>
        <Match when={props.item.kind === "file" && /[/\\]$/.test(props.item.label)}>
          <span data-slot="folder">{props.item.label}</span>
        </Match>
        <Match when={props.item.kind === "file"}>
          <span data-slot="folder">{getDirectory(props.item.label)}</span>
          <span data-slot="label">{getFilename(props.item.label)}</span>
        </Match>
      </Switch>
      <span data-slot="description">{props.item.description}</span>
      <Show when={props.item.origin}>{(origin) => <Tag>{t(`prompt.slash.badge.${origin()}`)}</Tag>}</Show>
      <span data-slot="keybind">{props.item.keybind?.join("+")}</span>
    </>
  )
}
