// The entry point of a script's process. It starts the thread, and forwards messages between the thread and the server.

import { setTimeout as sleep } from "node:timers/promises"
import { Worker } from "node:worker_threads"
import { normalizeError } from "#server/codemode/normalize.ts"
import {
  counterIndex,
  type HostMessage,
  MAX_HEAP_MB,
  memoryExceeded,
  type ServerMessage,
  type StopMessage,
  type ThreadMessage
} from "#server/codemode/worker/message.ts"

/** In a build, the thread has its own bundle next to that of its process. */
const ENTRY = import.meta.url.endsWith(".ts") ? "./entry.ts" : "./codemode-thread.mjs"
const MAX_END_MS = 1000

/** The thread that runs the script. It may block, because nothing else runs in it. */
class Thread {
  readonly #counters = new Int32Array(new SharedArrayBuffer(8))
  readonly #worker = new Worker(new URL(ENTRY, import.meta.url), {
    workerData: this.#counters,
    // Scripts can't read the environment or the arguments. They are empty in case one finds a way.
    env: {},
    argv: [],
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB }
  })

  listen(onMessage: (message: ThreadMessage) => void, onEnd: (error?: NodeJS.ErrnoException) => void) {
    this.#worker
      .on("message", onMessage)
      .on("error", onEnd)
      .on("exit", () => onEnd())
  }

  send(message: ServerMessage) {
    this.#worker.postMessage(message)
    Atomics.add(this.#counters, counterIndex.SENT, 1)
    Atomics.notify(this.#counters, counterIndex.SENT)
  }

  get loggedLines() {
    return Atomics.load(this.#counters, counterIndex.LOGGED)
  }

  /**
   * Ends the thread at any point. Messages that it has already sent are still received, unless it takes too long to
   * end.
   */
  async end() {
    await Promise.race([this.#worker.terminate(), sleep(MAX_END_MS)])
  }
}

const thread = new Thread()
const sendToServer = (message: HostMessage) => void process.send!(message, () => undefined)

thread.listen(
  (message) => sendToServer(message.type === "end" ? { ...message, loggedLines: thread.loggedLines } : message),
  (reason = new Error("The script's thread has ended unexpectedly.")) => {
    const error = reason.code === "ERR_WORKER_OUT_OF_MEMORY" ? memoryExceeded : normalizeError(reason)
    sendToServer({ type: "end", end: { ok: false, error }, loggedLines: thread.loggedLines })
  }
)
process.on("message", (message: ServerMessage | StopMessage) => {
  if (message.type === "stop") thread.end()
  else thread.send(message)
})
// This also happens if the server is killed. `process.exit()` can hang, and nobody is left to kill this process.
process.on("disconnect", () => process.kill(process.pid, "SIGKILL"))
