import { spawn, type SpawnOptions } from "node:child_process"
import { once } from "node:events"
import { killTreeOnWindows } from "#common/taskkill.ts"
import { hasGroups, isAlive } from "#server/runtime/process/tree.ts"

const startedBy = process.ppid
const PARENT_CHECK_MS = 2000
/** Signals that follow each other faster are one: a terminal tells all of its programs, and npm passes on what it gets. */
const SAME_SIGNAL_MS = 2000

/**
 * Starts a program that gets the signals of this one, and ends with this one's parent; `ended` gives its exit code. Each
 * signal is passed once, since a second one ends the app at once, whatever it still has to save.
 */
export function run(program: string, args: readonly string[], options: SpawnOptions = {}) {
  const child = spawn(program, args, { stdio: "inherit", ...options })
  let askedAt = -Infinity
  const isAsked = () => askedAt > 0
  const ask = (signal: NodeJS.Signals) => {
    askedAt = performance.now()
    // The desktop app ends in order when its channel closes, and may have got the terminal's signal itself.
    if (child.connected) child.disconnect()
    else child.kill(signal)
  }
  const pass = (signal: NodeJS.Signals) => {
    if (performance.now() - askedAt < SAME_SIGNAL_MS) return
    // On Windows the terminal tells every program itself, and a signal would end one without a word.
    if (hasGroups) ask(signal)
    else askedAt = performance.now()
  }
  const end = () => void (hasGroups ? ask("SIGTERM") : killTreeOnWindows(child.pid!))
  // The last one comes from a terminal that is closed.
  process.on("SIGINT", pass).on("SIGTERM", pass).on("SIGHUP", pass)
  // npm's shell passes no signal on, nor does a process that is killed. Only the new parent tells of their end, and on
  // Windows there is none.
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
