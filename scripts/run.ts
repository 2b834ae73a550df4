import { spawn, type SpawnOptions } from "node:child_process"
import { once } from "node:events"
import { killTreeOnWindows } from "#common/taskkill.ts"
import { hasGroups, isAlive } from "#server/runtime/process/tree.ts"

const startedBy = process.ppid
const PARENT_CHECK_MS = 2000

/** Starts a program that gets the signals of this one, and ends with this one's parent; `ended` gives its exit code. */
export function run(program: string, args: ReadonlyArray<string>, options: SpawnOptions = {}) {
  const child = spawn(program, args, { stdio: "inherit", ...options })
  // On Windows the terminal tells every program itself, and a signal would end one without a word.
  const pass = (signal: NodeJS.Signals) => void (hasGroups && child.kill(signal))
  const end = () => void (hasGroups ? child.kill("SIGTERM") : killTreeOnWindows(child.pid!))
  // The last one comes from a terminal that is closed.
  process.on("SIGINT", pass).on("SIGTERM", pass).on("SIGHUP", pass)
  // npm's shell passes no signal on, nor does a process that is killed. Only the new parent tells of their end, and on
  // Windows there is none.
  const orphaned = setInterval(() => (process.ppid !== startedBy || !isAlive(startedBy)) && end(), PARENT_CHECK_MS)
  const ended = once(child, "exit")
    .then(() => child.exitCode ?? 1)
    .finally(() => {
      clearInterval(orphaned)
      process.off("SIGINT", pass).off("SIGTERM", pass).off("SIGHUP", pass)
    })
  return { child, ended, end }
}
