import { Worker } from "node:worker_threads"
import { messageText } from "#common/native/message-text.ts"
import type { Report } from "#desktop/cloud/import/context.ts"
import type { Message, Task, TaskInput, TaskResult } from "#desktop/cloud/import/worker/tasks.ts"

/** The build puts the worker's bundle beside each bundle that contains this file. */
const ENTRY = import.meta.url.endsWith(".ts") ? "./entry.ts" : "./import-worker.mjs"
/** A file that needs more memory ends the worker, not the application. */
const MAX_HEAP_MB = 1024
const TIME_LIMIT_MS = 120_000

/** Runs a task in a thread of its own, and terminates the thread when the signal aborts. */
export async function runInWorker<Name extends Task>(
  task: Name,
  input: TaskInput<Name>,
  signal: AbortSignal,
  report?: Report
) {
  signal.throwIfAborted()
  const worker = new Worker(new URL(ENTRY, import.meta.url), {
    workerData: { task, input },
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB }
  })
  const { promise, resolve, reject } = Promise.withResolvers<TaskResult<Name>>()
  const abort = () => reject(signal.reason)
  const timer = setTimeout(() => reject(new Error(messageText("cloud.readingTimeout"))), TIME_LIMIT_MS)
  signal.addEventListener("abort", abort)
  worker.on("message", (message: Message<Name>) =>
    "result" in message ? resolve(message.result) : report?.(message.fraction)
  )
  worker.once("error", (error: NodeJS.ErrnoException) =>
    reject(error.code === "ERR_WORKER_OUT_OF_MEMORY" ? new Error(messageText("cloud.readingMemory")) : error)
  )
  worker.once("exit", () => reject(new Error(messageText("cloud.readingStopped"))))
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    signal.removeEventListener("abort", abort)
    void worker.terminate()
  }
}
