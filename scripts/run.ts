import { spawn, type SpawnOptions } from "node:child_process"
import { once } from "node:events"

const startedBy = process.ppid
const PARENT_CHECK_MS = 2000

/** Starts a program that gets the signals of this one, and ends with this one's parent; `ended` gives its exit code. */
export function run(program: string, args: ReadonlyArray<string>, options: SpawnOptions = {}) {
  const child = spawn(program, args, { stdio: "inherit", ...options })
  const pass = (signal: NodeJS.Signals) => child.kill(signal)
  // The last one comes from a terminal that is closed.
  process.on("SIGINT", pass).on("SIGTERM", pass).on("SIGHUP", pass)
  // npm's shell passes no signal on, nor does a process that is killed. Only the new parent tells of their end.
  const orphaned = setInterval(() => process.ppid !== startedBy && pass("SIGTERM"), PARENT_CHECK_MS)
  const ended = once(child, "exit")
    .then(() => child.exitCode ?? 1)
    .finally(() => {
      clearInterval(orphaned)
      process.off("SIGINT", pass).off("SIGTERM", pass).off("SIGHUP", pass)
    })
  return { child, ended }
}
