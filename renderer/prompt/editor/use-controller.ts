// Connects the editor of a session or draft with the page's prompt, choices, history and sending.

import { type Accessor, createEffect, createMemo, createUniqueId, mergeProps, untrack } from "solid-js"
import { onWindowReturn } from "#renderer/kit/window-return.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptInputControls } from "#renderer/prompt/composer/controls.ts"
import { usePromptComments } from "#renderer/prompt/editor/comments.ts"
import { createPromptEditorController } from "#renderer/prompt/editor/prompt-editor-controller.ts"
import { useSuggestionSources } from "#renderer/prompt/editor/suggestion/sources.ts"
import { useKeepUnsentPrompt } from "#renderer/prompt/history/keep-unsent-prompt.ts"
import { createPersistedPromptInputHistory } from "#renderer/prompt/history/prompt-history-store.ts"
import { type ComposerOptions, createPromptSubmit, isBlank } from "#renderer/prompt/send/submit.ts"
import { isCommentItem } from "#renderer/prompt/state/items.ts"
import {
  isImage,
  type Prompt,
  promptLength,
  type PromptMode,
  promptText,
  textPart
} from "#renderer/prompt/state/parts.ts"
import type { PromptSession } from "#renderer/prompt/state/prompt-session.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"
import { useDraftID, usePrompt } from "#renderer/prompt/state/prompt.ts"
import { commandOfMessage, extractPromptFromParts } from "#renderer/prompt/state/restore.ts"
import { sameModel, toModelKey } from "#renderer/state/model/key.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

export type PromptController = ReturnType<typeof usePromptController>

/** Properties are read when needed, so pass changing values as getters. */
export interface PromptInputOptions extends ComposerOptions {
  controls: PromptInputControls
  ref?: ((element: HTMLElement) => void) | undefined
  /** Returning false cancels sending. */
  beforeSubmit?: (() => boolean | Promise<boolean>) | undefined
}

/** Used by both designs. `design` selects the few behaviours that differ. */
export function usePromptController(props: PromptInputOptions, design: "workbench" | "classic" = "workbench") {
  const prompt = usePrompt()
  const sdk = useSDK()
  const sync = useSync()
  const local = useLocal()
  const { t } = useLanguage()
  const command = useCommand()
  const history = createPersistedPromptInputHistory()
  const draftID = useDraftID()
  const comments = usePromptComments(() => props.controls.session)
  const working = createMemo(() => {
    const { id } = props.controls.session
    return id !== undefined && sync().data.session_working(id)
  })
  const editor = createPromptEditorController({
    prompt,
    directory: () => sdk().directory,
    sources: useSuggestionSources(() => props.controls),
    history,
    keepUnsentPrompt: useKeepUnsentPrompt(),
    comments,
    classic: design === "classic",
    working,
    onSubmit: () => void submit(),
    onStop: () => void submission.abort()
  })
  const submitInput = mergeProps(props, {
    prompt,
    editor: editor.surface,
    model: () => props.controls.model.selection,
    addToHistory(parts: Prompt, mode: PromptMode) {
      editor.endBrowsing()
      const typedIn = props.controls.session.id ?? draftID()
      void history.add({ prompt: parts, comments: mode === "shell" ? [] : comments.capture(), typedIn }, mode)
    },
    takeComments: comments.take,
    closePopover: () => editor.dispatch({ type: "popover.close" }),
    beforeWordSubmit: () => props.beforeSubmit?.() ?? true
  })
  const submission = createPromptSubmit(submitInput)
  const blank = createMemo(() =>
    isBlank({ prompt: prompt.current(), context: prompt.context.items(), mode: prompt.mode() })
  )
  let isPreparing = false

  /** The next prompt can be sent as soon as this one has left the editor, however long the server takes. */
  async function submit() {
    if (isPreparing || runTypedUndo()) return
    if (props.beforeSubmit || editor.pendingAttachments()) {
      isPreparing = true
      if (!(await prepareSubmit().finally(() => (isPreparing = false)))) return
    }
    await submission.handleSubmit()
  }

  /** An undo puts the message back into the editor. This runs a "/undo" or "/redo" typed behind it or in its place. */
  function runTypedUndo() {
    const { data } = sync()
    const { id = "" } = props.controls.session
    const messageID = data.info[id]?.revert?.messageID ?? ""
    const parts = data.part[messageID]
    const [, message, step] = /^(.*?)\s*\/(undo|redo)\s*$/s.exec(promptText(prompt.current())) ?? []
    if (!parts || message === undefined) return false
    const commandLine = commandOfMessage(data, id, messageID)
    const returnedMessage =
      commandLine === undefined
        ? extractPromptFromParts(parts, { directory: sdk().directory })
        : [textPart(commandLine)]
    if (message && message !== promptText(returnedMessage).trimEnd()) return false
    // The first message stays, because no earlier one can replace it.
    if (step === "undo") {
      prompt.setMode(commandLine === undefined ? "normal" : "shell")
      const words = returnedMessage.filter((part) => !isImage(part))
      prompt.set([...words, ...prompt.current().filter(isImage)], promptLength(words))
    } else prompt.reset()
    command.trigger(`session.${step}`, "slash")
    return true
  }

  /** Returns false also if the user has changed the text or the prompt while waiting. */
  async function prepareSubmit() {
    const serializedParts = () => JSON.stringify(prompt.current().filter((part) => part.type !== "image"))
    const state = prompt.capture()
    const before = serializedParts()
    await editor.pendingAttachments()
    if (blank() || (await props.beforeSubmit?.()) === false) return false
    return prompt.capture() === state && serializedParts() === before
  }

  function toggleContext(key: string) {
    editor.dispatch({ type: "context.active", id: key })
    if (editor.state.activeContextID === key) openContext(key)
  }

  function openContext(key: string) {
    const item = itemOf(key)
    if (item) void comments.open(item)
  }

  function removeContext(key: string) {
    const item = itemOf(key)
    if (item) comments.remove(item)
    editor.restoreFocus()
  }

  const itemOf = (key: string) => prompt.context.items().find((item) => item.key === key)

  command.register("prompt-input", () => [
    {
      id: "file.attach",
      title: t("prompt.action.attachFile"),
      category: t("command.category.prompt"),
      keybind: "mod+u",
      disabled: prompt.mode() === "shell" || !editor.surface(),
      onSelect: editor.pick
    }
  ])

  // Not for a session, which stores its own choice, nor for a selection that writes to the prompt itself.
  useStoredModel(() => {
    const { session, model } = props.controls
    return !session.id && !model.loading && model.selection === local.model ? local.model : undefined
  })

  onWindowReturn(history.refresh)

  return mergeProps(editor, {
    /** The id of the list element, which the editor and the list's search field refer to. */
    listID: createUniqueId(),
    get agents() {
      return props.controls.agents
    },
    get model() {
      return props.controls.model
    },
    get session() {
      return props.controls.session
    },
    attach(element: HTMLElement) {
      editor.attach(element)
      props.ref?.(element)
    },
    mode: prompt.mode,
    working,
    blank,
    submit,
    stop: submission.abort,
    firstMessageText: submission.firstMessageText,
    context: prompt.context.items,
    comments: () => prompt.context.items().filter(isCommentItem),
    contextFiles: () => prompt.context.items().filter((item) => !isCommentItem(item)),
    toggleContext,
    openContext,
    isContextActive: comments.isActive,
    removeContext
  })
}

/** Stores a model choice in the prompt, because the page would lose it, and restores it from there. */
function useStoredModel(unsaved: Accessor<ModelSelection | undefined>) {
  const prompt = usePrompt()
  let restored: PromptSession | undefined
  createEffect(() => {
    const state = prompt.capture()
    const selection = unsaved()
    if (!selection || !state.ready()) return
    if (restored !== state) untrack(() => restorePromptModel(state, selection))
    restored = state
    syncPromptModel(state, selection)
  })
}

function restorePromptModel(prompt: PromptState, selection: ModelSelection) {
  const stored = prompt.model.current()
  if (!stored || isChosen(prompt, selection)) return
  selection.set(stored)
  selection.variant.set(stored.variant ?? undefined)
}

function syncPromptModel(prompt: PromptState, selection: ModelSelection) {
  const model = selection.current()
  if (model && !isChosen(prompt, selection))
    prompt.model.set({ ...toModelKey(model), variant: selection.variant.current() })
}

function isChosen(prompt: PromptState, selection: ModelSelection) {
  const stored = prompt.model.current()
  const model = selection.current()
  if (!stored || !model) return false
  return sameModel(stored, toModelKey(model)) && (stored.variant ?? undefined) === selection.variant.current()
}
