// Restarts the process of the local services whenever it ends, on the same ports, until the app quits.

import type { Recovery } from "#common/node/sqlite-recovery.ts"
import { readOutput } from "#common/node/utility-output.ts"
import type { LocalSession } from "#desktop/local/account.ts"
import type { Command, Report, Settings } from "#desktop/local/process/message.ts"

export type Log = (scope: string, message: string, data?: unknown, level?: "info" | "warn" | "error") => void

/** The part of Electron's `UtilityProcess` that is used here. */
interface Child {
  on(event: "message", listener: (report: Report) => void): unknown
  on(event: "error", listener: (error: unknown) => void): unknown
  once(event: "exit", listener: (code: number) => void): unknown
  stdout: NodeJS.ReadableStream | null
  stderr: NodeJS.ReadableStream | null
  postMessage(command: Command): void
  kill(): unknown
}

const FIRST_PAUSE_MS = 100
const MAX_PAUSE_MS = 30_000
/** After this time, a process counts as stable, and the next restart happens without a long pause. */
const STABLE_AFTER_MS = 10_000
const SIGN_IN_TIMEOUT_MS = 15_000
const STOP_TIMEOUT_MS = 3000

interface Input {
  settings: Settings
  ready: Promise<unknown>
  fork: () => Child
  /** The database was damaged. */
  onRecovered: (recovery: Recovery) => void
  log: Log
}

export function supervise(input: Input) {
  const log = (message: string, data?: unknown, level?: "warn" | "error") => input.log("local", message, data, level)
  let running: { child: Child; isReady: boolean; exited: Promise<void> } | undefined
  let restart: NodeJS.Timeout | undefined
  let pauseMs = FIRST_PAUSE_MS
  let signingIn: PromiseWithResolvers<LocalSession> | undefined
  let isClosed = false
  let isRestart = false

  void input.ready.then(start)

  function start() {
    clearTimeout(restart)
    restart = undefined
    if (isClosed) return
    try {
      watch(input.fork())
    } catch (error) {
      log("failed to start", { error }, "error")
      startLater()
    }
  }

  function watch(child: Child) {
    const startedAt = Date.now()
    const exit = Promise.withResolvers<void>()
    const run = { child, isReady: false, exited: exit.promise }
    running = run
    readOutput(child, log, (text) => log(text, undefined, "warn"))
    child.on("error", (error) => log("process error", { error }, "error"))
    child.on("message", (report) => {
      if (report.type === "session") return signingIn?.resolve(report.session)
      if (report.type === "recovered") return input.onRecovered(report.recovery)
      run.isReady = isRestart = true
      log("ready", { pid: report.pid, ...input.settings.ports })
      // The sign-in was requested before this process was ready, or the last one died before it answered.
      if (signingIn) child.postMessage({ type: "sign-in" })
    })
    child.once("exit", (code) => {
      running = undefined
      exit.resolve()
      if (isClosed) return
      log("exited", { code }, "warn")
      if (Date.now() - startedAt >= STABLE_AFTER_MS) pauseMs = FIRST_PAUSE_MS
      startLater()
    })
    child.postMessage({ type: "start", isRestart, ...input.settings })
  }

  function startLater() {
    restart = setTimeout(start, pauseMs)
    pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)
  }

  return {
    /** Returns a first session. There is no HTTP route for this, so other programs can't sign in. */
    async signIn() {
      if (isClosed) throw new Error("The app is quitting")
      if (signingIn) return signingIn.promise
      const { promise, reject } = (signingIn = Promise.withResolvers<LocalSession>())
      const timer = setTimeout(() => reject(new Error("The local services did not answer")), SIGN_IN_TIMEOUT_MS)
      if (running?.isReady) running.child.postMessage({ type: "sign-in" })
      // Skips the pause before the next restart, because the caller is waiting.
      else if (restart) start()
      return promise.finally(() => {
        clearTimeout(timer)
        signingIn = undefined
      })
    },

    /** Stops the process, and kills it if it doesn't end within a few seconds. */
    async close() {
      isClosed = true
      clearTimeout(restart)
      signingIn?.reject(new Error("The app is quitting"))
      if (!running) return
      const { child, exited } = running
      const late = Promise.withResolvers<unknown>()
      const timer = setTimeout(() => late.resolve(child.kill()), STOP_TIMEOUT_MS)
      child.postMessage({ type: "stop" })
      await Promise.race([exited, late.promise])
      clearTimeout(timer)
    }
  }
}
