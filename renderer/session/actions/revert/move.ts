// Moves the revert point. Undo, redo, revert and restore all use this.

import { createComputed, createRoot, onCleanup } from "solid-js"
import type { SessionRevert } from "#common/records/session.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { overwrite, snapshot } from "#renderer/kit/state.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { describeSendFailure, showFailure } from "#renderer/prompt/send/failure.ts"
import type { SessionAddress, TargetServer } from "#renderer/prompt/send/post.ts"
import { stopSession, untilPromptsArrived } from "#renderer/prompt/send/send.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"
import { runPromptRollbackMutation } from "#renderer/prompt/state/restore.ts"
import { describeRevert, revertProblemsOf } from "#renderer/session/actions/revert/warning.ts"
import { formatServerError, serverErrorBody } from "#renderer/sync/server/error.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

interface MoveOptions {
  server: TargetServer
  session: SessionAddress
  /** The first message to hide. If undefined, all messages are restored. */
  messageID: string | undefined
  prompt: PromptState
  updatePrompt: (prompt: PromptState) => void
  onMoved: () => void
}

/** Updates the page at once, and rolls back if the server refuses. Never rejects. */
export function moveRevertPoint(move: MoveOptions, t: Translator["t"]) {
  const { server, session, messageID } = move
  const sessions = server.sync.session
  const { sessionID } = session
  const previousRevert = snapshot(sessions.get(sessionID)?.revert)
  let releaseRevertPoint = () => {}

  const showWarning = (error: unknown, problems = revertProblemsOf(error)) =>
    showToast({
      variant: "error",
      title: t("session.revert.warning"),
      description: describeRevert({ ...(problems && { problems }), warning: formatServerError(error, t) }, t),
      persistent: true
    })

  async function request() {
    try {
      const problems = await requestRevert(server, session, messageID).catch(async (error: unknown) => {
        // The server may have moved the point nevertheless, if some files could not be restored or only the response
        // was lost.
        const record = await reloadSession()
        if (!record || record.revert?.messageID !== messageID) throw error
        if (serverErrorBody(error) && !record.revert?.warning) showWarning(error)
        return undefined
      })
      if (problems) showWarning(undefined, problems)
      const record = await reloadSession()
      releaseRevertPoint()
      if (record) roll(sessions, sessionID, record.revert)
    } finally {
      releaseRevertPoint()
    }
  }

  const reloadSession = () =>
    sessions.resolve(sessionID, { force: true }).catch(logFailure("read the session after its revert"))

  return runPromptRollbackMutation({
    capturePrompt: () => move.prompt,
    optimistic(prompt) {
      releaseRevertPoint = holdRevertPoint(sessions, sessionID, messageID)
      move.updatePrompt(prompt)
    },
    request,
    complete: move.onMoved,
    rollback: () => roll(sessions, sessionID, previousRevert),
    fail(error) {
      console.warn("The revert point did not move", error)
      const isBusy = serverErrorBody(error)?.name === "SessionBusyError"
      const problems = revertProblemsOf(error)
      const reason = { ...(problems && { problems }), warning: describeSendFailure(error, t) }
      const description = isBusy ? t("session.revert.busy") : describeRevert(reason, t, true)
      showFailure(t("common.requestFailed"), error, t, description)
    }
  })
}

/**
 * Keeps the new revert point while the request runs. Stopping a turn sends an event that still contains the old one.
 */
const holdRevertPoint = (sessions: ServerSession, sessionID: string, messageID: string | undefined) =>
  createRoot((release) => {
    createComputed(() => {
      if (sessions.get(sessionID)?.revert?.messageID === messageID) return
      roll(sessions, sessionID, messageID ? { messageID } : undefined)
    })
    return release
  })

function roll(sessions: ServerSession, sessionID: string, revert: SessionRevert | undefined) {
  sessions.update(({ info }) => {
    const storedSession = info[sessionID]
    if (!storedSession) return
    const { revert: _, ...record } = snapshot(storedSession)
    overwrite(storedSession, revert ? { ...record, revert: snapshot(revert) } : record)
  })
}

const IDLE_LIMIT_MS = 5000
const RETRY_DELAYS_MS = [200, 800]

/** Without `messageID`, ends the revert, and returns the problems that its record can't tell any more. */
async function requestRevert(server: TargetServer, session: SessionAddress, messageID: string | undefined) {
  const { sessionID, directory } = session
  const { revert } = server.sdk.createApi(directory).session
  async function request() {
    if (!messageID) return (await revert.clear({ sessionID })).problems
    await revert.stage({ sessionID, messageID })
    return undefined
  }

  if (server.sync.session.data.session_working(sessionID)) await halt(server, session)
  await untilPromptsArrived(sessionID)
  for (const delayMs of RETRY_DELAYS_MS) {
    try {
      return await request()
    } catch (error) {
      if (serverErrorBody(error)?.name !== "SessionBusyError") throw error
    }
    await halt(server, session)
    await new Promise((resume) => setTimeout(resume, delayMs))
  }
  return request()
}

/** Stops the session and waits until it is idle, because the server responds before the run has ended. */
async function halt({ sdk, sync }: TargetServer, session: SessionAddress) {
  await stopSession(sdk, session)

  const idle = Promise.withResolvers<void>()
  const stopWatching = createRoot((dispose) => {
    const timer = setTimeout(idle.resolve, IDLE_LIMIT_MS)
    onCleanup(() => clearTimeout(timer))
    createComputed(() => sync.session.data.session_working(session.sessionID) || idle.resolve())
    return dispose
  })
  await idle.promise.finally(stopWatching)
}
