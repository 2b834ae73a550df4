import { spawn, type SpawnOptions } from "node:child_process"
import { once } from "node:events"
import { killTreeOnWindows } from "#common/taskkill.ts"
import { hasGroups, isAlive } from "#server/runtime/process/tree.ts"

const startedBy = process.ppid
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
  let askedAt = -Infinity
  const isAsked = () => askedAt > 0
  const ask = (signal: NodeJS.Signals) => {
    askedAt = performance.now()
    // The desktop app shuts down cleanly when its channel closes, and may already have received the terminal's signal.
    if (child.connected) child.disconnect()
    else child.kill(signal)
  }
  // On Windows, the terminal notifies every program with a console itself, and `kill` would end the program at once.
  const canAsk = () => hasGroups || child.connected
  const pass = (signal: NodeJS.Signals) => {
    if (performance.now() - askedAt < SAME_SIGNAL_MS) return
    if (canAsk()) ask(signal)
    else askedAt = performance.now()
  }
  const end = () => void (canAsk() ? ask("SIGTERM") : killTreeOnWindows(child.pid!))
  // SIGHUP is sent when the terminal is closed.
  process.on("SIGINT", pass).on("SIGTERM", pass).on("SIGHUP", pass)
  // npm's shell forwards no signals, and neither does a killed process. Their end shows only in the new parent process
  // id, or on Windows, which doesn't assign one, in the death of the old parent.
  const isOrphan = () => process.ppid !== startedBy || !isAlive(startedBy)
  const watch = setInterval(() => !isAsked() && isOrphan() && end(), PARENT_CHECK_MS)
  const ended = once(child, "exit")
    .then(
      () => child.exitCode ?? 1,
      (error: Error) => {
        console.error(error.message)
        return 1
      }
    )
    .finally(() => {
      clearInterval(watch)
      process.off("SIGINT", pass).off("SIGTERM", pass).off("SIGHUP", pass)
    })
  return { child, ended, end, isAsked }
}
