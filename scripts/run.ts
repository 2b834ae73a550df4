import { spawn, type SpawnOptions } from "node:child_process"
import { once } from "node:events"
import { killTreeOnWindows } from "#common/node/taskkill.ts"
import { hasGroups, isAlive } from "#server/runtime/process/tree.ts"

/** The exit code of shells for a program that was ended by Ctrl+C. */
export const INTERRUPTED = 130

const parentID = process.ppid
const PARENT_CHECK_MS = 2000
/** Signals within this time count as one: the terminal signals all of its programs, and npm forwards what it gets. */
const SAME_SIGNAL_MS = 2000

/**
 * Starts a program that receives the signals of this one, and ends when the parent of this process ends. `ended`
 * resolves with its exit code. Each signal is forwarded once, because a second one would end the app before it has
 * saved.
 */
export function run(program: string, args: readonly string[], options: SpawnOptions = {}) {
  const child = spawn(program, args, { stdio: "inherit", ...options })
  let endRequestedAt = -Infinity
  const isEndRequested = () => endRequestedAt > 0
  const requestEnd = (signal: NodeJS.Signals) => {
    endRequestedAt = performance.now()
    // The desktop app shuts down cleanly when its channel closes, and may already have received the terminal's signal.
    if (child.connected) child.disconnect()
    else child.kill(signal)
  }
  // On Windows, the terminal notifies every program with a console itself, and `kill` would end the program at once.
  const canRequestEnd = () => hasGroups || child.connected
  const forwardSignal = (signal: NodeJS.Signals) => {
    if (performance.now() - endRequestedAt < SAME_SIGNAL_MS) return
    if (canRequestEnd()) requestEnd(signal)
    else endRequestedAt = performance.now()
  }
  const end = () => void (canRequestEnd() ? requestEnd("SIGTERM") : killTreeOnWindows(child.pid!))
  // SIGHUP is sent when the terminal is closed.
  process.on("SIGINT", forwardSignal).on("SIGTERM", forwardSignal).on("SIGHUP", forwardSignal)
  // npm's shell forwards no signals, and neither does a killed process. Their end shows only in the new parent process
  // id, or on Windows, which doesn't assign one, in the death of the old parent.
  const isOrphan = () => process.ppid !== parentID || !isAlive(parentID)
  const parentCheck = setInterval(() => !isEndRequested() && isOrphan() && end(), PARENT_CHECK_MS)
  const ended = once(child, "exit")
    .then(
      () => child.exitCode ?? 1,
      (error: Error) => {
        console.error(error.message)
        return 1
      }
    )
    .finally(() => {
      clearInterval(parentCheck)
      process.off("SIGINT", forwardSignal).off("SIGTERM", forwardSignal).off("SIGHUP", forwardSignal)
    })
  return { child, ended, end, isEndRequested }
}
