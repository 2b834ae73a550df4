// The framed editor with its list, attachments and bottom row.

import { createMemo, createUniqueId, type JSX, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { DragKind } from "../../attachment/attachments.ts"
import { ImagePreview } from "../../attachment/preview.tsx"
import { PromptContextItems, PromptInputV2Attachments } from "../../attachment/strip.tsx"
import { type ImagePart, promptLength } from "../../state/parts.ts"
import { activeSuggestionID, type PromptInputV2Event } from "../machine.ts"
import type { PromptInputV2Controller } from "../use-controller.ts"
import { PromptInputV2AddMenu, PromptInputV2SubmitButton } from "./controls.tsx"
import { optionID, PromptInputV2Popover } from "./popover.tsx"
import "./input.css"

interface Controlled {
  controller: PromptInputV2Controller
}

interface PromptInputV2Props extends Controlled {
  /** The composer sits on a dock's border. */
  borderUnderlay?: boolean | undefined
  class?: string | undefined
  /** The controls for agent, model and approval. */
  choices: JSX.Element
  quotaControl: JSX.Element
}

export function PromptInputV2(props: PromptInputV2Props) {
  const [dialog, { t }, listID] = [useDialog(), useLanguage(), createUniqueId()]
  const isShell = () => props.controller.mode() === "shell"
  const dispatch = (event: PromptInputV2Event) => props.controller.dispatch(event)
  /** The button that was pressed goes away or is disabled, and would take the keyboard with it. */
  const refocus = () => props.controller.restoreFocus()

  function preview({ blob: { url }, filename }: ImagePart) {
    if (url) void dialog.show(() => <ImagePreview src={url} alt={filename} />)
  }

  function closeListOnLeave({ relatedTarget }: FocusEvent) {
    const staysInList = relatedTarget instanceof Element && relatedTarget.matches(`[aria-controls="${listID}"]`)
    if (!staysInList && document.hasFocus()) dispatch({ type: "popover.close" })
  }

  function focusOnEmptySpace(event: MouseEvent) {
    if (!(event.target instanceof Element) || !event.target.matches('[data-slot="controls"], [data-slot="choices"]'))
      return
    event.preventDefault()
    refocus()
  }

  return (
    <div
      data-component="prompt-input-v2"
      data-mode={props.controller.mode()}
      data-dock-border-underlay={props.borderUnderlay ? "v2" : undefined}
      data-dragging={flag(props.controller.state.drag)}
      class={props.class}
      onFocusOut={closeListOnLeave}
      onMouseDown={focusOnEmptySpace}
    >
      <Show when={props.controller.state.popover.type !== "closed"}>
        <Suggestions controller={props.controller} listID={listID} />
      </Show>
      <PromptContextItems
        items={props.controller.contextFiles()}
        remove={(key) => {
          props.controller.removeContext(key)
          refocus()
        }}
      />
      <PromptInputV2Attachments
        attachments={props.controller.attachments()}
        comments={props.controller.comments()}
        activeCommentID={props.controller.state.activeContextID}
        removeLabel={t("ui.promptInput.removeAttachment")}
        onAttachmentClick={preview}
        onAttachmentRemove={(id) => {
          props.controller.removeAttachment(id)
          refocus()
        }}
        onCommentClick={props.controller.toggleContext}
        onCommentRemove={(key) => {
          props.controller.removeContext(key)
          refocus()
        }}
      />
      <Editor controller={props.controller} listID={listID} />
      <div data-slot="controls">
        <div data-slot="choices" hidden={isShell()}>
          <PromptInputV2AddMenu
            onAttach={props.controller.pick}
            onCommands={() => dispatch({ type: "commands.open" })}
            onContext={() => dispatch({ type: "context.open" })}
            onShell={() => dispatch({ type: "mode.shell" })}
            onClose={refocus}
          />
          {props.choices}
        </div>
        <Show when={isShell()}>
          <div data-slot="choices">
            <span data-slot="shell-mode">
              <Icon name="console" size="small" />
              {t("ui.promptInput.shell")}
            </span>
            <Button
              variant="ghost-muted"
              size="compact"
              onClick={() => {
                refocus()
                dispatch({ type: "mode.normal" })
              }}
            >
              {t("common.cancel")}
            </Button>
          </div>
        </Show>
        {props.quotaControl}
        <PromptInputV2SubmitButton
          stopping={props.controller.working() && props.controller.blank()}
          disabled={props.controller.blank()}
          mode={props.controller.mode()}
          onSubmit={() => {
            refocus()
            void props.controller.submit()
          }}
          onStop={() => {
            refocus()
            void props.controller.stop()
          }}
        />
      </div>
      <Show when={props.controller.state.drag}>{(kind) => <PromptDragOverlay kind={kind()} />}</Show>
    </div>
  )
}

function Editor(props: Controlled & { listID: string }) {
  const { t } = useLanguage()
  const isProse = () => props.controller.mode() === "normal"
  const isEmpty = createMemo(() => !promptLength(props.controller.parts()) && !props.controller.surface()?.composing())

  function placeholder() {
    if (!isProse()) return t("ui.promptInput.placeholder.shell")
    const key = props.controller.session.id ? "ui.promptInput.placeholder.reply" : "ui.promptInput.placeholder.normal"
    return t(key, { at: "@", slash: "/" })
  }

  return (
    <div data-slot="text">
      <div
        ref={(element) => props.controller.attach(element)}
        data-slot="editor"
        role="textbox"
        aria-multiline="true"
        aria-label={t("ui.promptInput.label")}
        aria-placeholder={placeholder()}
        aria-autocomplete="list"
        aria-controls={props.controller.state.popover.type === "closed" ? undefined : props.listID}
        aria-activedescendant={optionID(props.listID, activeSuggestionID(props.controller.state))}
        contentEditable
        autocapitalize={isProse() ? "sentences" : "off"}
        autocorrect={isProse() ? "on" : "off"}
        spellcheck={isProse()}
        // Not delegated, so that the page's shortcuts see that a key is used up.
        on:keydown={(event) => props.controller.onKeyDown(event)}
        onPaste={(event) => props.controller.onPaste(event)}
      />
      <div data-slot="placeholder" aria-hidden="true" hidden={!isEmpty()}>
        {placeholder()}
      </div>
    </div>
  )
}

function Suggestions(props: Controlled & { listID: string }) {
  const { t } = useLanguage()
  const popover = () => props.controller.state.popover

  function note() {
    const list = popover()
    if (list.type === "context" && !list.query) return t("ui.promptInput.searchFiles")
    if (props.controller.suggestions().length > 0) return undefined
    return t(props.controller.searching() ? "ui.promptInput.searching" : "ui.promptInput.noMatchingItems")
  }

  const search = {
    onValueChange: (value: string) => props.controller.dispatch({ type: "popover.query", value }),
    onKeyDown: (event: KeyboardEvent) => props.controller.onKeyDown(event)
  }

  return (
    <PromptInputV2Popover
      id={props.listID}
      items={props.controller.suggestions()}
      activeID={activeSuggestionID(props.controller.state)}
      note={note()}
      search={popover().type === "command-menu" ? search : undefined}
      onActiveChange={({ id }) => props.controller.dispatch({ type: "popover.active", id })}
      onSelect={(item) => props.controller.dispatch({ type: "popover.select", item })}
    />
  )
}

function PromptDragOverlay(props: { kind: DragKind }) {
  const { t } = useLanguage()
  return (
    <div data-slot="drop">
      <Icon name={props.kind === "image" ? "attachment" : "link"} size="large" />
      {t(props.kind === "image" ? "prompt.dropzone.label" : "prompt.dropzone.file.label")}
    </div>
  )
}
