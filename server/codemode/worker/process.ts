// Processes for scripts. Each serves one script; the next one gets ready in the meantime. A thread of the server would
// not do: a script that runs out of memory in one large step ends its whole process.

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

/** The build puts the process's bundle beside the server's. */
const PROGRAM = import.meta.url.endsWith(".ts") ? "./host.ts" : "./codemode-host.mjs"
const MAX_STOP_MS = 2000
const PREPARE_AFTER_MS = 100
/** Then a ready process is worth less than its memory. */
const IDLE_MS = 10 * 60_000

class ScriptProcess {
  readonly #child = fork(fileURLToPath(new URL(PROGRAM, import.meta.url)), {
    serialization: "advanced",
    env: environment(),
    execArgv: [],
    stdio: ["ignore", "ignore", "ignore", "ipc"]
  })

  /** False if it ended before it could run any script. */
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
      if (ready === this) ready = undefined
    })
  }

  /** A process that only waits must not keep the server alive; one that is about to run a script must. */
  take() {
    this.#child.ref()
    this.#child.channel?.ref()
    return this
  }

  /** The last message tells how the script has ended, whatever happens to its process. */
  listen(onMessage: (message: HostMessage) => void) {
    const end = { ok: false, error: memoryExceeded } as const
    this.#child.on("message", onMessage).once("exit", () => onMessage({ type: "end", end, loggedLines: 0 }))
  }

  send(message: ServerMessage | StopMessage) {
    if (this.#child.connected) this.#child.send(message, () => undefined)
  }

  /** Wherever the script stands. What it has sent is still received, unless it clears up its memory for too long. */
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

/** Only what decides how a script writes dates and orders texts. It can read none of it. */
function environment() {
  const { TZ, LANG, LC_ALL } = process.env
  return { ...(TZ && { TZ }), ...(LANG && { LANG }), ...(LC_ALL && { LC_ALL }), ELECTRON_RUN_AS_NODE: "1" }
}

let ready: ScriptProcess | undefined
let timer: NodeJS.Timeout | undefined

/** Starts one soon: that takes some milliseconds, for which the server's next request to a model need not wait. */
export function prepareProcess() {
  clearTimeout(timer)
  timer = setTimeout(() => {
    ready ??= new ScriptProcess()
    timer = setTimeout(() => takeProcess().kill(), IDLE_MS).unref()
  }, PREPARE_AFTER_MS).unref()
}

export function takeProcess() {
  clearTimeout(timer)
  const taken = ready ?? new ScriptProcess()
  ready = undefined
  return taken.take()
}
