// Runs questions of a window, and streams their answers to it.

import type { BrowserWindow } from "electron"
import type { DesktopTaskEvent, TASK_REQUESTS, TaskRequest } from "#common/bridge/tasks.ts"
import { isRecord } from "#common/json.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { QuestionEvent } from "#desktop/cloud/scholar/question.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { failure, runAsAccount, type SignedIn } from "#desktop/workbench/run-as-account.ts"

interface TaskRuntime extends SignedIn {
  client: Pick<QuorvelClient, "question">
}

type Window = Pick<BrowserWindow, "once" | "off"> & Parameters<typeof pushEvent>[0]
/**
 * The condition makes Omit apply to each member of the union separately. A plain Omit on the union
 * would keep just the fields that all members share.
 */
type WithoutID<Event> = Event extends unknown ? Omit<Event, "id"> : never

const MAX_PROMPT_LENGTH = 20_000

export function taskOperations(pendingRuntime: Promise<TaskRuntime>) {
  // Tasks are kept per window, so an ID has to be unique only within its window, and one window
  // can't cancel another's task.
  const runningTasks = new WeakMap<Window, Map<string, AbortController>>()

  async function start(window: Window, task: TaskRequest) {
    const tasks = runningTasks.get(window) ?? new Map<string, AbortController>()
    // The shape is checked first, as the task comes from a page and its type proves nothing at run
    // time. A duplicate returns before the try block, whose cleanup would otherwise delete the
    // entry of the task still running.
    if (!isTask(task) || tasks.has(task.id)) return failure("unavailable")
    const controller = new AbortController()
    const cancel = () => controller.abort()
    // Registered before the first await, so a cancel sent right after the start has a controller
    // to abort.
    runningTasks.set(window, tasks.set(task.id, controller))
    window.once("closed", cancel)
    try {
      const runtime = await pendingRuntime
      const work = ({ userID }: { userID: string }) =>
        streamAnswer(runtime.client, window, task, { userID, signal: controller.signal })
      // Awaited so that the cleanup runs when the answer is over; until then the ID stays taken
      // and the task can be cancelled.
      return await runAsAccount(runtime, work, { unconfirmed: () => "login", failed: () => "unavailable" })
    } finally {
      tasks.delete(task.id)
      window.off("closed", cancel)
    }
  }

  return {
    "quorvel.tasks.start": ({ window }, task) => start(window, task),
    "quorvel.tasks.cancel": ({ window }, id) => runningTasks.get(window)?.get(id)?.abort()
  } satisfies Pick<Handlers, keyof typeof TASK_REQUESTS>
}

/**
 * Reports a task to the window from "running" to one last state: "done", "cancelled", or "failed"
 * after an error event. A task aborted before it begins throws without any event.
 */
async function streamAnswer(
  client: TaskRuntime["client"],
  window: Window,
  { id, prompt, conversationID, collections }: TaskRequest,
  options: { userID: string; signal: AbortSignal }
) {
  const { signal } = options
  const send = (event: WithoutID<DesktopTaskEvent>) => pushEvent(window, "quorvel.tasks.subscribe", { id, ...event })
  // The task may have been cancelled while the sign-in was confirmed.
  signal.throwIfAborted()
  send({ type: "state", state: "running" })
  try {
    const question = { prompt, conversationID, collections }
    const conversation = await client.question(question, (event) => send(taskEvent(event)), options)
    send({ type: "state", state: "done", conversationID: conversation })
    return { conversationID: conversation }
  } catch (error) {
    // The signal decides, not the kind of error, so whatever the client throws after an abort
    // counts as a cancellation.
    if (signal.aborted) send({ type: "state", state: "cancelled" })
    else {
      // An empty message, or a thrown value that isn't an Error, gets the general text.
      const message = (error instanceof Error && error.message) || "任务执行失败"
      send({ type: "error", message, retryable: true })
      send({ type: "state", state: "failed" })
    }
    // The events inform the page, but the request needs an answer too: runAsAccount turns this
    // error into "unavailable".
    throw error
  }
}

/**
 * Progress becomes a label. Answer text changes its name from "content" to the channel "answer",
 * while other types, such as "reasoning", are used as the channel as they are.
 */
const taskEvent = ({ type, value }: QuestionEvent): WithoutID<DesktopTaskEvent> =>
  type === "progress"
    ? { type, label: value }
    : { type: "content", channel: type === "content" ? "answer" : type, delta: value }

/**
 * The ID must have 8 to 80 letters, digits, underscores or hyphens. The length limit counts the
 * prompt with its outer spaces: 20,000 passes and 20,001 doesn't.
 */
const isTask = (task: unknown) =>
  isRecord(task) &&
  typeof task["id"] === "string" &&
  /^[\w-]{8,80}$/.test(task["id"]) &&
  (task["module"] === "question" || task["module"] === "knowledge") &&
  typeof task["prompt"] === "string" &&
  task["prompt"].trim() !== "" &&
  task["prompt"].length <= MAX_PROMPT_LENGTH
