// Starts the thread that runs a script. It may block, because nothing else runs in it.

import { setTimeout as sleep } from "node:timers/promises"
import { Worker } from "node:worker_threads"
import { MAX_HEAP_MB, type ServerMessage, shared, type ThreadMessage } from "#server/codemode/worker/message.ts"

/** In a build, the thread has its own bundle next to that of its process. */
const ENTRY = import.meta.url.endsWith(".ts") ? "./entry.ts" : "./codemode-thread.mjs"
const MAX_END_MS = 1000

export class Thread {
  readonly #numbers = new Int32Array(new SharedArrayBuffer(8))
  readonly #worker = new Worker(new URL(ENTRY, import.meta.url), {
    workerData: this.#numbers,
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
    Atomics.add(this.#numbers, shared.SENT, 1)
    Atomics.notify(this.#numbers, shared.SENT)
  }

  get loggedLines() {
    return Atomics.load(this.#numbers, shared.LOGGED)
  }

  /**
   * Ends the thread at any point. Messages that it has already sent are still received, unless it takes too long to
   * end.
   */
  async end() {
    await Promise.race([this.#worker.terminate(), sleep(MAX_END_MS)])
  }
}
