// Processes for scripts. Each runs one script, and the next one is started in advance. A thread in the server wouldn't
// be enough: a script that exhausts its memory with one large allocation ends the whole process.

import { fork } from "node:child_process"
import { once } from "node:events"
import { setTimeout as sleep } from "node:timers/promises"
import { fileURLToPath } from "node:url"
import {
  type HostMessage,
  memoryExceeded,
  type ServerMessage,
  type StopMessage
} from "#server/codemode/worker/message.ts"

/** In a build, the process has its own bundle next to the server's. */
const PROGRAM = import.meta.url.endsWith(".ts") ? "./host.ts" : "./codemode-host.mjs"
const MAX_STOP_MS = 2000
const PREPARE_AFTER_MS = 100
/** After this time, the waiting process is ended to free its memory. */
const IDLE_MS = 10 * 60_000

class ScriptProcess {
  readonly #child = fork(fileURLToPath(new URL(PROGRAM, import.meta.url)), {
    serialization: "advanced",
    env: environment(),
    execArgv: [],
    stdio: ["ignore", "ignore", "ignore", "ipc"]
  })

  /** Resolves to false if the process has ended before it was ready. */
  readonly isReady = new Promise<boolean>((resolve) =>
    this.#child
      .once("message", () => resolve(true))
      .on("error", () => resolve(false))
      .once("exit", () => resolve(false))
  )

  constructor() {
    this.#child.unref()
    this.#child.channel?.unref()
    this.#child.once("exit", () => {
      if (preparedProcess === this) preparedProcess = undefined
    })
  }

  /** Only a process that runs a script keeps the server alive, not a waiting one. */
  keepServerAlive() {
    this.#child.ref()
    this.#child.channel?.ref()
    return this
  }

  /** The last message always reports how the script has ended, even if its process crashes. */
  listen(onMessage: (message: HostMessage) => void) {
    const end = { ok: false, error: memoryExceeded } as const
    this.#child.on("message", onMessage).once("exit", () => onMessage({ type: "end", end, loggedLines: 0 }))
  }

  send(message: ServerMessage | StopMessage) {
    if (this.#child.connected) this.#child.send(message, () => undefined)
  }

  /**
   * Stops the script at any point. Messages that it has already sent are still received, unless the thread takes too
   * long to end.
   */
  async stop() {
    const ended = new Promise<void>((resolve) =>
      this.#child.on("message", ({ type }: HostMessage) => type === "end" && resolve())
    )
    this.send({ type: "stop" })
    await Promise.race([ended, once(this.#child, "exit"), sleep(MAX_STOP_MS, undefined, { ref: false })])
  }

  kill() {
    this.#child.kill("SIGKILL")
  }
}

/** Only variables that affect the format of dates and the order of strings. Scripts can't read them. */
function environment() {
  const { TZ, LANG, LC_ALL } = process.env
  return { ...(TZ && { TZ }), ...(LANG && { LANG }), ...(LC_ALL && { LC_ALL }), ELECTRON_RUN_AS_NODE: "1" }
}

let preparedProcess: ScriptProcess | undefined
let timer: NodeJS.Timeout | undefined

/** Starts a process after a short delay, so that it doesn't slow down the server's next request to a model. */
export function prepareProcess() {
  clearTimeout(timer)
  timer = setTimeout(() => {
    preparedProcess ??= new ScriptProcess()
    timer = setTimeout(() => takeProcess().kill(), IDLE_MS).unref()
  }, PREPARE_AFTER_MS).unref()
}

export function takeProcess() {
  clearTimeout(timer)
  const scriptProcess = preparedProcess ?? new ScriptProcess()
  preparedProcess = undefined
  return scriptProcess.keepServerAlive()
}
