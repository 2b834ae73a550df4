import { spawn, type SpawnOptions } from "node:child_process"
import { once } from "node:events"

/** Starts a program that gets the signals of this one; `ended` gives its exit code. */
export function run(program: string, args: ReadonlyArray<string>, options: SpawnOptions = {}) {
  const child = spawn(program, args, { stdio: "inherit", ...options })
  const pass = (signal: NodeJS.Signals) => child.kill(signal)
  process.on("SIGINT", pass).on("SIGTERM", pass)
  const ended = once(child, "exit")
    .then(() => child.exitCode ?? 1)
    .finally(() => process.off("SIGINT", pass).off("SIGTERM", pass))
  return { child, ended }
}
