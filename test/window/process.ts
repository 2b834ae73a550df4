import { spawn } from "node:child_process"
import { setTimeout as sleep } from "node:timers/promises"

export type Ending = { code: number | null; signal: NodeJS.Signals | null }
export type Launched = ReturnType<typeof launch>

/** Runs a command in a process group of its own, so that all of it and nothing else can be ended. */
export function launch([program = "", ...args]: string[], options: { cwd: string; env: NodeJS.ProcessEnv }) {
  const child = spawn(program, args, { ...options, detached: true, stdio: ["ignore", "pipe", "pipe"] })
  let output = ""
  let errorOutput = ""
  let ending: Ending | undefined
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding("utf8").on("data", (text) => (output += text))
  child.stderr.on("data", (text) => (errorOutput += text))
  child.on("error", (error) => (output += error.message))
  const ended = new Promise<Ending>((resolve) => {
    child.once("exit", (code, signal) => resolve((ending = { code, signal })))
    child.once("error", () => resolve((ending = { code: null, signal: null })))
  })

  function signal(name: NodeJS.Signals) {
    try {
      if (child.pid) process.kill(-child.pid, name)
    } catch (error) {
      if (!(error instanceof Error && "code" in error && error.code === "ESRCH")) throw error
    }
  }
  const kill = () => signal("SIGKILL")
  process.once("exit", kill)

  return {
    pid: child.pid,
    ended,
    signal,
    output: () => output,
    /** What of it came through standard error. */
    errorOutput: () => errorOutput,

    /** Waits until `look` gives something, and fails with the app's last words when it has ended instead. */
    async until<Value>(what: string, limitMs: number, look: () => Value | undefined): Promise<Value> {
      for (const limit = Date.now() + limitMs; ; await sleep(10)) {
        const found = look()
        if (found !== undefined) return found
        const why = ending
          ? `the app has ended, ${JSON.stringify(ending)}`
          : Date.now() > limit && `not within ${limitMs} ms`
        if (why) throw new Error(`Waiting for ${what}: ${why}. Its last words:\n${output.slice(-2000)}`)
      }
    },

    async end(graceMs: number): Promise<Ending> {
      const limit = setTimeout(kill, graceMs)
      await ended
      clearTimeout(limit)
      kill()
      process.off("exit", kill)
      return ended
    }
  }
}
