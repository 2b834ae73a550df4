// Threads for scripts. Each serves one script; the next one gets ready in the meantime.

import { setTimeout as sleep } from "node:timers/promises"
import { Worker } from "node:worker_threads"
import { type ServerMessage, shared, type ThreadMessage } from "#server/codemode/worker/message.ts"

/** The build puts the thread's bundle beside the server's. */
const ENTRY = import.meta.url.endsWith(".ts") ? "./entry.ts" : "./codemode-thread.mjs"
export const MAX_HEAP_MB = 512
const MAX_END_MS = 1000
/** Then a ready thread is worth less than its memory. */
const IDLE_MS = 10 * 60_000

class Thread {
  readonly #numbers = new Int32Array(new SharedArrayBuffer(8))
  readonly #worker = new Worker(new URL(ENTRY, import.meta.url), {
    workerData: this.#numbers,
    // A script reaches neither. Should it ever find a way, there is nothing to see.
    env: {},
    argv: [],
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB }
  }).on("error", () => undefined)

  constructor() {
    this.#worker.unref()
  }

  listen(onMessage: (message: ThreadMessage) => void, onEnd: (error?: NodeJS.ErrnoException) => void) {
    this.#worker.ref()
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
    await Promise.race([this.#worker.terminate(), sleep(MAX_END_MS, undefined, { ref: false })])
  }
}

let ready: Thread | undefined
let idle: NodeJS.Timeout | undefined

export function prepareThread() {
  clearTimeout(idle)
  ready ??= new Thread()
  idle = setTimeout(() => void takeThread().end(), IDLE_MS).unref()
}

export function takeThread() {
  clearTimeout(idle)
  const thread = ready ?? new Thread()
  ready = undefined
  return thread
}
