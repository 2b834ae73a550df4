// Handles the user's commands to send a prompt and to stop the agent.

import { useParams } from "@solidjs/router"
import { type Accessor, batch, createEffect, createSignal, on, onCleanup, untrack } from "solid-js"
import { announce } from "#renderer/kit/announcement.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { type EditorHandle, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { registerHandoffs } from "#renderer/prompt/handoff/receivers.ts"
import { showTextKeptToast } from "#renderer/prompt/history/keep-unsent-prompt.ts"
import { createPersistedPromptInputHistory } from "#renderer/prompt/history/prompt-history-store.ts"
import { type PromptContent, useChoices } from "#renderer/prompt/send/choices.ts"
import { showFailure } from "#renderer/prompt/send/failure.ts"
import type { FollowupDraft, FollowupEdit } from "#renderer/prompt/send/followup.ts"
import type { OutgoingPrompt, TargetServer } from "#renderer/prompt/send/post.ts"
import { isBeingPromoted, promoteDraftToSession } from "#renderer/prompt/send/promote.ts"
import { createConversationRecord } from "#renderer/prompt/send/recorder.ts"
import { sendPrompt, stopSession } from "#renderer/prompt/send/send.ts"
import { setUnconfirmed, type TakenPrompt, takePrompt } from "#renderer/prompt/send/taken-prompt.ts"
import { cancelWorktreeWait } from "#renderer/prompt/send/worktree.ts"
import { isCommentItem, keyedItem } from "#renderer/prompt/state/items.ts"
import {
  clonePromptParts,
  isImage,
  type Prompt,
  promptLength,
  type PromptMode,
  promptText
} from "#renderer/prompt/state/parts.ts"
import type { PromptSession } from "#renderer/prompt/state/prompt-session.ts"
import { useDraftID } from "#renderer/prompt/state/prompt.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/** Options of the page around an editor. They are read when needed, so they can be props. */
export interface ComposerOptions {
  newSessionWorktree?: string | undefined
  onNewSessionWorktreeReset?: (() => void) | undefined
  /** Called when a prompt is being sent. */
  onSubmit?: (() => void) | undefined
  onAbort?: (() => void) | undefined
  shouldQueue?: (() => boolean) | undefined
  onQueue?: ((draft: FollowupDraft) => void) | undefined
  edit?: FollowupEdit | undefined
  onEditLoaded?: (() => void) | undefined
}

interface PromptSubmitInput extends ComposerOptions {
  prompt: PromptSession
  editor: Accessor<EditorHandle | undefined>
  /** Defaults to the session's own choice. */
  model?: Accessor<ModelSelection> | undefined
  /** Called while the prompt and its comments are still in the editor. */
  addToHistory: (prompt: Prompt, mode: PromptMode) => void
  /** Removes the comments from the files' views, and returns a function that restores them. */
  takeComments?: (() => () => void) | undefined
  closePopover?: (() => void) | undefined
  /** Scrolls the caret into view. */
  queueScroll?: (() => void) | undefined
  /** Returning false refuses a request that a panel wants to send. */
  beforeWordSubmit?: (() => boolean | Promise<boolean>) | undefined
}

export function createPromptSubmit(input: PromptSubmitInput) {
  const params = useParams<{ id?: string }>()
  const draftID = useDraftID()
  const tabs = useTabs()
  const sdk = useSDK()
  const server = useTargetServer()
  const local = useLocal()
  const platform = usePlatform()
  const history = createPersistedPromptInputHistory()
  const { t } = useLanguage()
  const workbench = useShellSidebar()
  const choices = useChoices(() => input.model?.() ?? local.model)
  const [firstMessage, setFirstMessage] = createSignal<{ from: PromptSession; text: string }>()
  let isMounted = true
  onCleanup(() => (isMounted = false))

  async function handleSubmit(event?: Event) {
    event?.preventDefault()
    const state = input.prompt.capture()
    const mode = input.prompt.mode()
    const prompt = clonePromptParts(state.current())
    const context = mode === "shell" ? [] : state.context.items().map(keyedItem)
    // Sending again while the session is being created would create a second one. The text is moved to the new session.
    if (isBeingPromoted(state) || !state.ready() || isBlank({ prompt, context, mode })) return
    const outgoing = choices.complete({ prompt, context, mode })
    if (!outgoing) return

    input.addToHistory(prompt, mode)
    // Shell commands can't have attachments, so these stay for the next prompt.
    const taken = takePrompt(state, outgoing, mode === "shell" ? prompt.filter(isImage) : [])
    const restoreComments = mode === "normal" ? input.takeComments?.() : undefined
    input.closePopover?.()
    input.onSubmit?.()
    if (!params.id) setFirstMessage({ from: state, text: promptText(prompt) })
    // Sending may take minutes, and the URL of an attachment without a holder soon becomes invalid.
    const isSent = await deliver(outgoing, state, taken).finally(platform.draftStore.retain(prompt))
    setFirstMessage(undefined)
    if (isSent) return

    const restored = taken.restore()
    if (restored === state) restoreComments?.()
    if (!isMounted || restored !== input.prompt.capture()) return
    showPrompt()
  }

  /** Resolves to false if the prompt wasn't sent. The user has then seen a message, unless the user has stopped it. */
  async function deliver(outgoing: OutgoingPrompt, state: PromptSession, taken?: TakenPrompt) {
    const sessionID = params.id
    const directory = sdk().directory
    const messageID = taken?.earlierID
    try {
      const interjection = sessionID && outgoing.mode === "normal" && offerAsInterjection(sessionID, outgoing)
      if (interjection && (await interjection)) return true
    } catch (error) {
      return showSendFailure(error, taken)
    }
    if (sessionID && outgoing.mode === "normal" && input.onQueue && input.shouldQueue?.()) {
      input.onQueue({ ...outgoing, id: crypto.randomUUID(), sessionID, sessionDirectory: directory, messageID })
      taken?.setUnconfirmed(undefined)
      return true
    }
    const session = sessionID ? { sessionID, directory } : () => createSession(outgoing, state, taken)
    const { openBlobs } = platform.draftStore
    const sending = sendPrompt({ server: server(), outgoing, session, openBlobs, messageID })
    const outcome = await (platform.platform === "web" ? askBeforeLeaving(sending) : sending)
    taken?.setUnconfirmed(outcome.status === "failed" ? outcome.unconfirmedID : undefined)
    if (outcome.status === "sent" && outcome.earlier) showToast(t("prompt.toast.alreadySent"))
    return outcome.status === "failed" ? showSendFailure(outcome.error, taken) : outcome.status === "sent"
  }

  async function createSession(outgoing: OutgoingPrompt, prompt: PromptSession, taken: TakenPrompt | undefined) {
    const { agent, model, variant = null } = outgoing
    const draft = draftID()
    if (!draft) throw new Error("This page has neither a conversation nor a draft")
    const { id, directory } = await promoteDraftToSession({
      server: server(),
      draftID: draft,
      directory: sdk().directory,
      worktree: input.newSessionWorktree,
      tabs,
      prompt,
      onCreated(session, next) {
        taken?.retarget(next)
        void history.moveToSession(draft, session.id)
        local.result.promote(session.directory, session.id, { agent, model, variant })
        input.onNewSessionWorktreeReset?.()
      }
    })
    return { sessionID: id, directory }
  }

  function offerAsInterjection(sessionID: string, { prompt, context }: OutgoingPrompt) {
    const text = promptText(prompt)
    const hasAttachments = context.length > 0 || prompt.some((part) => part.type === "file" || isImage(part))
    return platform.submitConversationInput?.({
      sessionID,
      text,
      hasAttachments,
      record: createRecord(sessionID, text)
    })
  }

  const createRecord = (sessionID: string, text: string) =>
    createConversationRecord(
      server().sdk.client,
      { sessionID, directory: sdk().directory },
      { text, ...choices.current() }
    )

  function showSendFailure(error: unknown, taken: TakenPrompt | undefined) {
    console.warn("The prompt was not sent", error)
    const title = t(taken?.isReplaced() ? "prompt.toast.sendFailedInHistory" : "prompt.toast.sendFailed")
    showFailure(title, error, t)
    return false
  }

  function showPrompt() {
    input.closePopover?.()
    requestAnimationFrame(() => {
      // Uses the current caret, because the user may have continued to type.
      focusEditor(input.editor(), input.prompt.cursor())
      input.queueScroll?.()
    })
  }

  /** Loads a follow-up into the editor. Its previous text moves to the history, from which the arrow keys recall it. */
  function loadFollowup({ prompt, context, messageID }: FollowupEdit) {
    const state = input.prompt.capture()
    if (state.dirty()) {
      input.addToHistory(clonePromptParts(state.current()), state.mode())
      showTextKeptToast(t)
    }
    batch(() => {
      state.setMode("normal")
      state.set(prompt, promptLength(prompt))
      for (const item of context) state.context.add(item)
      if (messageID) setUnconfirmed(state, { prompt, context }, messageID)
    })
    showPrompt()
    input.onEditLoaded?.()
  }

  async function abort() {
    const sessionID = params.id
    const { sdk: connection, sync } = server()
    if (!sessionID) return
    sync.session.update((draft) => (draft.todo[sessionID] = []))
    input.onAbort?.()
    if (cancelWorktreeWait(connection, sessionID)) return
    const hasStopped = await stopSession(connection, { sessionID, directory: sdk().directory })
    if (hasStopped) announce(t("prompt.stopped"))
  }

  createEffect(() => {
    const edit = input.prompt.ready() && input.edit
    if (edit) untrack(() => loadFollowup(edit))
  })

  createEffect(
    on(
      () => params.id,
      (sessionID) => {
        const remove =
          sessionID &&
          platform.registerConversationRecorder?.({ sessionID, create: (text) => createRecord(sessionID, text) })
        if (remove) onCleanup(remove)
      }
    )
  )

  onCleanup(
    registerHandoffs({
      prompt: input.prompt,
      editor: input.editor,
      session: () => params.id,
      reveal: () => workbench?.reveal(),
      beforeSubmit: () => input.beforeWordSubmit?.() ?? true,
      async send(prompt) {
        const state = input.prompt.capture()
        const outgoing = !isBeingPromoted(state) && choices.complete({ prompt, context: [], mode: "normal" })
        if (!outgoing) return false
        input.onSubmit?.()
        return deliver(outgoing, state)
      }
    })
  )

  /** Returns the first message of a conversation until the conversation's page shows it. */
  function firstMessageText() {
    const message = firstMessage()
    return message?.from === input.prompt.capture() ? message.text : undefined
  }

  return { handleSubmit, abort, firstMessageText }
}

/** Has the browser ask before the page closes during this work. In the desktop app, the window would just stay open. */
function askBeforeLeaving<Result>(work: Promise<Result>) {
  const ask = (event: Event) => event.preventDefault()
  window.addEventListener("beforeunload", ask)
  return work.finally(() => window.removeEventListener("beforeunload", ask))
}

export function useTargetServer(): Accessor<TargetServer> {
  const sdk = useServerSDK()
  const sync = useServerSync()
  return () => ({ sdk: sdk(), sync: sync() })
}

export const isBlank = ({ prompt, context, mode }: PromptContent) =>
  !promptText(prompt).trim() && (mode === "shell" || !(prompt.some(isImage) || context.some(isCommentItem)))
