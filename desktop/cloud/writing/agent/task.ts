// Submits a task to the writing product's own agent and follows it. A task costs money, so it is never submitted twice.

import { isUUID, optionalText, recordOf, withoutAbsent } from "#common/json.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { importRejected, messageOf } from "#desktop/cloud/import/failure.ts"
import { serverEvents } from "#desktop/cloud/request/events.ts"
import { download, request } from "#desktop/cloud/request/request.ts"
import { createConversation } from "#desktop/cloud/scholar/conversation.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import { currentSession } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"
import {
  createTaskEvents,
  lookUpHint,
  type TaskScope,
  WritingTaskFailure
} from "#desktop/cloud/writing/agent/events.ts"
import type { Progress } from "#desktop/cloud/writing/agent/progress.ts"
import { applyWritingFigure } from "#desktop/cloud/writing/figure.ts"
import { prepareWritingFiles } from "#desktop/cloud/writing/upload.ts"

/**
 * Describes one task for the agent. Fields left undefined are removed from the payload, so the
 * backend doesn't see them.
 */
export interface WritingTask {
  prompt: string
  /** For example "revision", "lit_review" or "slides". */
  taskType?: string | undefined
  /** "latex" stands for a LaTeX project, anything else for a writing document. */
  editorType?: string | undefined
  /**
   * Also the document that receives the agent's figures and that a new deck must be saved in.
   * Without it, no figures are inserted.
   */
  documentID?: string | undefined
  projectID?: string | undefined
  /** The conversation's id from an earlier task. */
  conversationID?: string | undefined
  /**
   * Sent with the task, and compared with the saved deck's page count at the end.
   */
  requestedPages?: number | undefined
  /** Whether the backend saves changes of an existing deck itself. */
  persistDeckActions?: boolean | undefined
  images?: readonly File[] | undefined
}

type Events = ReturnType<typeof createTaskEvents>
/**
 * The account is required from here on, so that each request is tied to the user who started the
 * task.
 */
type AccountOptions = CallOptions & { userID: string }

const SUBMIT_TIMEOUT_MS = 60_000
const TASK_TIMEOUT_MS = 30 * 60_000

/**
 * Throws if the task was refused or has failed. If the connection breaks off, the task continues, and its status is
 * "submitted".
 */
export async function writingAgent(cloud: Cloud, task: WritingTask, report: Progress, options: CallOptions = {}) {
  const { conversationID: earlierID, taskType, documentID, persistDeckActions = false } = task
  // The id becomes part of the request's path without encoding, so its form is checked before
  // anything else happens.
  if (earlierID !== undefined && !isUUID(earlierID)) throw new Error("Lambrek会话编号无效")
  const userID = await signedInUser(cloud, options.userID, "账号已切换，写作任务未提交")
  const accountOptions = { signal: options.signal, userID }
  // Files are prepared before a conversation is created and before the task is submitted. If an
  // image fails, no task has been started.
  const { uploads, projectImagePaths } = await prepareWritingFiles(cloud, task.images ?? [], {
    ...task,
    ...accountOptions
  })
  const conversationID = earlierID ?? (await newConversation(cloud, task.prompt, accountOptions))
  const payload = withoutAbsent({
    prompt: task.prompt,
    task_type: taskType,
    editor_type: task.editorType,
    document_id: documentID,
    project_id: task.projectID,
    requested_pages: task.requestedPages,
    images: uploads,
    project_images: projectImagePaths
  })
  // From here on the task may be running and costing money. Later errors must point to the
  // existing task instead of inviting another attempt.
  const taskID = await submit(cloud, conversationID, payload, accountOptions)

  const scope = { conversationID, taskID, taskType, editorType: task.editorType, documentID, persistDeckActions }
  const events = createTaskEvents(scope, report)
  await followEvents(cloud, scope, events, accountOptions)
  // Must follow the events, which collect the figures, and precede "resultOf", which reads the
  // counts that it changes.
  await insertFigures(cloud, scope, events, accountOptions)
  const { requestedPages } = task
  const deck = { ...accountOptions, requested: taskType === "slides", documentID, requestedPages }
  // If the backend saves the deck's changes itself, the check for a newly created deck is skipped.
  const slides = persistDeckActions ? undefined : await events.slides.finish(cloud, deck)
  return { ...resultOf(scope, events), ...(slides && { slides_generation: slides }) }
}

/**
 * Reads the session again, because the account may have changed while the files were being
 * prepared. The conversation would otherwise be created under another user.
 */
async function newConversation(cloud: Cloud, prompt: string, { signal, userID }: AccountOptions) {
  const session = await currentSession(cloud, signal)
  if (session.userID !== userID) throw new QuorvelError("account-changed", "账号已切换，写作任务未提交")
  return createConversation(cloud, session, prompt, { source: "writing", signal })
}

const routeOf = (conversationID: string) => `/writing/conversations/${conversationID}/tasks`

/**
 * Returns the task's id, or throws. A clear refusal is passed on as it is. After a timeout, a lost
 * connection or an answer without a usable id, the task may exist all the same, so the error names
 * the conversation to look in.
 */
async function submit(cloud: Cloud, conversationID: string, payload: object, accountOptions: AccountOptions) {
  const call = { ...accountOptions, payload, timeoutMs: SUBMIT_TIMEOUT_MS }
  const answer = await request(cloud, "POST", routeOf(conversationID), call).catch((cause: unknown) => {
    accountOptions.signal?.throwIfAborted()
    // Only a refusal proves that no task was started. Any other failure becomes undefined and ends
    // in the error about an unconfirmed submission.
    if (importRejected(cause)) throw cause
    return undefined
  })
  const taskID = optionalText(recordOf(answer)["task_id"])
  // The id is put into the path of the event stream, so characters such as "/" or "?" are refused.
  if (taskID && /^[\w-]+$/.test(taskID)) return taskID
  throw new Error(`写作任务是否已提交未获确认；请先用 writing.tasks 查询会话 ${conversationID}，不要重复提交`)
}

/**
 * Feeds the events into the shared state until one of them ends the task. A stream that breaks
 * off, is empty or just stops leaves "ended" unset and adds a notice, which makes the final status
 * "submitted".
 */
async function followEvents(
  cloud: Cloud,
  scope: TaskScope,
  { state, consume }: Events,
  accountOptions: AccountOptions
) {
  const route = `${routeOf(scope.conversationID)}/${scope.taskID}/events`
  try {
    const { body } = await download(cloud, "GET", route, { ...accountOptions, timeoutMs: TASK_TIMEOUT_MS })
    if (!body) throw new Error("The stream is empty")
    for await (const event of serverEvents(body, { signal: accountOptions.signal, includeWithoutData: true })) {
      consume(event)
      // Leaves at once, without waiting for the server to close the stream, and skips the notice
      // below.
      if (state.ended) return
    }
  } catch (error) {
    // Three failures are not a mere loss of connection and must reach the caller: a cancelled
    // call, a task that has failed, and a change of account.
    accountOptions.signal?.throwIfAborted()
    if (error instanceof WritingTaskFailure) throw error
    if (error instanceof QuorvelError && error.code === "account-changed") throw error
    console.warn("The events of a writing task broke off", error)
  }
  state.notices.push(`任务进度的连接已中断，任务可能仍在进行；请${lookUpHint(scope)}`)
}

/** Inserts the images that the agent has sent to the editor, because no editor is open. */
async function insertFigures(
  cloud: Cloud,
  { documentID, conversationID }: TaskScope,
  { state }: Events,
  accountOptions: AccountOptions
) {
  if (!documentID) return
  // Goes one by one, since each insertion reads the document's current version and changes that
  // one. A failed figure becomes a notice, and the next is still tried.
  for (const figure of state.figures) {
    try {
      await applyWritingFigure(cloud, documentID, conversationID, figure, accountOptions)
      // The figure was counted as unlanded when its event arrived, so success moves it from one
      // count to the other. With 1 landed and 2 unlanded before, the counts become 2 and 1.
      state.landed++
      state.unlanded--
    } catch (error) {
      accountOptions.signal?.throwIfAborted()
      state.notices.push(`一张图片未确认插入文稿（${messageOf(error)}）`)
    }
  }
}

/**
 * Builds the answer from the final state. A count of zero yields false instead of a notice, and
 * these are filtered out, so an undisturbed task has an empty list.
 */
function resultOf({ conversationID, taskID, documentID }: TaskScope, { state }: Events) {
  const { failedDeckActions: deck, failedSheetActions: sheet } = state
  const failed = [deck > 0 && `有 ${deck} 项演示文稿修改未保存`, sheet > 0 && `有 ${sheet} 项表格操作未保存`]
  return {
    status: state.ended ? "completed" : "submitted",
    conversation_id: conversationID,
    task_id: taskID,
    ...(documentID && { document_id: documentID }),
    text: state.chunks.join(""),
    landed_actions: state.landed,
    /** Edits that wait for the user don't count as failed. */
    unlanded_actions: state.unlanded - state.latexEdits.length,
    pending_actions: state.latexEdits.length,
    notices: [...state.notices, ...failed.filter((notice) => notice !== false)],
    ...(state.usage !== undefined && { usage: state.usage })
  }
}
