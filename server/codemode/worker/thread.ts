// The thread that a script runs in. It may stand still, as nothing else has to run there.

import { setTimeout as sleep } from "node:timers/promises"
import { Worker } from "node:worker_threads"
import { MAX_HEAP_MB, type ServerMessage, shared, type ThreadMessage } from "#server/codemode/worker/message.ts"

/** The build puts the thread's bundle beside that of its process. */
const ENTRY = import.meta.url.endsWith(".ts") ? "./entry.ts" : "./codemode-thread.mjs"
const MAX_END_MS = 1000

export class Thread {
  readonly #numbers = new Int32Array(new SharedArrayBuffer(8))
  readonly #worker = new Worker(new URL(ENTRY, import.meta.url), {
    workerData: this.#numbers,
    // A script reaches neither. Should it ever find a way, there is nothing to see.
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

  /** Wherever the script stands. What it has sent is still received, unless it clears up its memory for too long. */
  async end() {
    await Promise.race([this.#worker.terminate(), sleep(MAX_END_MS)])
  }
}
