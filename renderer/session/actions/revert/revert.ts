// Undo, redo, revert and restore for the turns of the open session.

import { batch, createMemo } from "solid-js"
import { isAutomaticRequest } from "#common/compaction.ts"
import { isCutOff } from "#common/phrases/revert-warning.ts"
import type { Part } from "#common/records/message.ts"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { announce } from "#renderer/kit/announcement.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { createState } from "#renderer/kit/state.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createSessionOwnership } from "#renderer/prompt/composer/ownership.ts"
import { useKeepUnsentPrompt } from "#renderer/prompt/history/keep-unsent-prompt.ts"
import { useTargetServer } from "#renderer/prompt/send/submit.ts"
import { arePromptsEqual, clonePromptParts, promptLength, promptName, textPart } from "#renderer/prompt/state/parts.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { commandOfMessage, extractPromptFromParts } from "#renderer/prompt/state/restore.ts"
import { promptLine } from "#renderer/session/actions/prompt-line.ts"
import { moveRevertPoint } from "#renderer/session/actions/revert/move.ts"
import { describeRevert } from "#renderer/session/actions/revert/warning.ts"
import type { RevertDock } from "#renderer/session/composer/region-controller.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useSessionKey } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { lacksBytes } from "#renderer/sync/session/conversation/attachment.ts"
import { readConversation } from "#renderer/sync/session/data.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { messageComments } from "#renderer/timeline/message/message-content.ts"

type Kind = "revert" | "restore"

interface RunningMove {
  kind: Kind
  /** Resolves when the server has moved the revert point, or has refused. Files may still be restored then. */
  outcome: Promise<boolean>
  finished: Promise<void>
}

/** The running operation of each session. Kept here because it continues after its page is closed. */
const [moves, updateMoves] = createState<Record<string, RunningMove>>({})

export function createRevertActions(input: {
  setActiveMessage: (messageID: string | undefined) => void
  onMove: () => void
}) {
  const { params, sessionKey } = useSessionKey()
  const sdk = useSDK()
  const sync = useSync()
  const server = useTargetServer()
  const prompt = usePrompt()
  const keepUnsentPrompt = useKeepUnsentPrompt()
  const { t, plural } = useLanguage()
  const restoreComments = useRestoreComments()
  const ownership = createSessionOwnership(sessionKey)
  const report = useRequestFailure()

  const sessionID = () => params.id ?? ""
  const stagedRevert = () => sync().data.info[sessionID()]?.revert
  const runningMove = () => moves[sessionID()]
  const turnIDs = createMemo(
    () => {
      const { messages, parts } = readConversation(sync().data, sessionID())
      const point = stagedRevert()?.messageID
      // Earlier versions could revert to the program's own request for a summary.
      const beginsTurn = (id: string) => id === point || !isAutomaticRequest(parts[id] ?? [])
      return messages.flatMap(({ id, role }) => (role === "user" && beginsTurn(id) ? id : []))
    },
    [],
    { equals: sameItems }
  )
  /** The number of turns before the revert point. -1 if the revert point isn't loaded. */
  const boundary = createMemo(() => {
    const revertMessageID = stagedRevert()?.messageID
    return revertMessageID ? turnIDs().indexOf(revertMessageID) : turnIDs().length
  })

  const partsOf = (messageID: string | undefined) => (messageID && sync().data.part[messageID]) || []

  const commandOf = (messageID: string) => commandOfMessage(sync().data, sessionID(), messageID)

  function promptOf(messageID: string) {
    const command = commandOf(messageID)
    if (command !== undefined) return [textPart(command)]
    return extractPromptFromParts(partsOf(messageID), {
      directory: sdk().directory,
      attachmentName: t("common.attachment")
    })
  }

  /** Keeps the typed text for the history, unless an earlier revert has put it into the editor. */
  function keepTypedText(state: PromptState) {
    const typedPrompt = clonePromptParts(state.current())
    if (state.dirty() && !turnIDs().some((id) => arePromptsEqual(typedPrompt, promptOf(id))))
      keepUnsentPrompt(typedPrompt)
  }

  function showInEditor(state: PromptState, messageID: string | undefined) {
    if (messageID && !sync().data.part[messageID]) return
    keepTypedText(state)
    restoreComments(partsOf(messageID))
    if (!messageID) return state.reset()
    state.setMode(commandOf(messageID) === undefined ? "normal" : "shell")
    const parts = promptOf(messageID)
    state.set(parts, promptLength(parts))
  }

  /** Returns false after a failure, which the user has been told. */
  async function loadFiles(messageID = "") {
    try {
      await sync().session.history.partsWithFiles(sessionID(), messageID)
      return true
    } catch (error) {
      report(error)
      return false
    }
  }

  /** Moves the revert point, so that the first `keptCount` turns remain. */
  async function move(kind: Kind, keptCount: number, { keepPrompt = false, follow = false } = {}) {
    const session = { sessionID: sessionID(), directory: sdk().directory }
    const owner = ownership.capture()
    const messageID = turnIDs()[keptCount]
    const lastKeptID = turnIDs()[keptCount - 1]
    const earlierID = stagedRevert()?.messageID
    if (runningMove()) return
    const outcome = Promise.withResolvers<boolean>()
    const finished = Promise.withResolvers<void>()
    updateMoves((draft) => (draft[session.sessionID] = { kind, outcome: outcome.promise, finished: finished.promise }))
    input.onMove()
    const request = {
      server: server(),
      session,
      messageID,
      prompt: prompt.capture(),
      updatePrompt: (state: PromptState) => keepPrompt || showInEditor(state, messageID),
      onMoved() {
        outcome.resolve(true)
        sendEvent("quorvel:latex-review-resolved", {})
        if (follow) owner.run(() => input.setActiveMessage(lastKeptID))
      }
    }
    // The message returns to the editor with its attachments.
    const hasFiles = !partsOf(messageID).some(lacksBytes) || (await loadFiles(messageID))
    if (hasFiles) await moveRevertPoint(request, t)
    // Has no effect if `onMoved` was called.
    outcome.resolve(false)
    if (await outcome.promise) owner.run(() => announceMove(kind))
    else if (!keepPrompt) owner.run(() => restoreComments(partsOf(earlierID)))
    updateMoves((draft) => delete draft[session.sessionID])
    finished.resolve()
  }

  function announceMove(kind: Kind) {
    const count = revertedTurns().length
    const remaining = count > 0 && `${plural("session.revertDock.summary", count)}\n${t("session.revertDock.final")}`
    announce([kind === "restore" && t("session.revert.restored"), remaining].filter(Boolean).join("\n"))
  }

  /** Whether the app was killed while files were being restored. Reverting to the same point again completes that. */
  const wasInterrupted = () => boundary() >= 0 && isCutOff(stagedRevert() ?? {})
  const hasTurns = () => boundary() > 0
  const canUndo = () => hasTurns() || wasInterrupted()
  const canRedo = () => stagedRevert() !== undefined && boundary() >= 0

  async function undo() {
    if (canUndo()) await move("revert", boundary() - (wasInterrupted() ? 0 : 1), { follow: true })
  }

  async function redo() {
    // A redo may follow while the undo is still running.
    const session = sessionID()
    if (runningMove()?.kind === "revert") await runningMove()?.finished
    if (session !== sessionID()) return
    const nextBoundary = boundary() + 1
    if (canRedo()) await move("restore", nextBoundary, { keepPrompt: nextBoundary < turnIDs().length, follow: true })
  }

  async function revert(target: { sessionID: string; messageID: string }) {
    const index = turnIDs().indexOf(target.messageID)
    if (target.sessionID === sessionID() && index >= 0) await move("revert", index)
  }

  /** Restores this message and all earlier ones. */
  async function restore(messageID: string) {
    const index = turnIDs().indexOf(messageID)
    if (index >= 0) await move("restore", index + 1)
  }

  const revertedTurns = createMemo(() =>
    (canRedo() ? turnIDs().slice(boundary()) : []).map((id) => ({
      id,
      // A compaction is a turn without a text by the user.
      text: partsOf(id).some(({ type }) => type === "compaction")
        ? t("ui.messagePart.compaction")
        : promptLine(promptName(promptOf(id)), messageComments(partsOf(id)), t)
    }))
  )
  const dock: RevertDock = {
    get items() {
      return revertedTurns()
    },
    get restoring() {
      return runningMove()?.kind === "restore"
    },
    get disabled() {
      return runningMove()?.kind === "revert"
    },
    get warning() {
      // While files are being restored, the record already contains the warning for the case that the app is killed.
      const record = runningMove() ? undefined : stagedRevert()
      return record && describeRevert(record, t)
    },
    onRestore: restore
  }

  return {
    undo,
    redo,
    hasTurns,
    canUndo,
    canRedo,
    revert,
    restore,
    revertDock: () => (revertedTurns().length > 0 ? dock : undefined),
    pendingMove: () => runningMove()?.outcome
  }
}

/** The id prefix of restored comments, which distinguishes them from comments written since. */
const RESTORED_PREFIX = "returned:"

/** Restores the comments of a reverted message, both in their files and in the prompt. */
function useRestoreComments() {
  const { context } = usePrompt()
  const comments = useComments()

  /** Replaces the comments that were restored before. */
  return (parts: readonly Part[]) =>
    batch(() => {
      for (const { path, commentID = "" } of context.items()) {
        if (!commentID.startsWith(RESTORED_PREFIX)) continue
        context.removeComment(path, commentID)
        comments.remove(path, commentID)
      }
      for (const { path, selection, anchor, comment, preview, origin } of messageComments(parts)) {
        const commentID = RESTORED_PREFIX + crypto.randomUUID()
        context.add({ type: "file", path, selection, anchor, comment, commentID, commentOrigin: origin, preview })
        if (selection)
          comments.add({
            id: commentID,
            file: path,
            selection: { start: selection.startLine, end: selection.endLine },
            anchor,
            comment
          })
      }
      comments.clearFocus()
    })
}
