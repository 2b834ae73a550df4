// Runs a program without a shell, and waits for its end.

import { type ChildProcess, spawn } from "node:child_process"
import { once } from "node:events"
import { killTreeOnWindows } from "#common/node/taskkill.ts"

interface Command {
  file: string
  args: readonly string[]
  cwd: string
  env: NodeJS.ProcessEnv
  /** Gets the whole error output in pieces, and returns what is kept of it. */
  readErrors?: (text: string) => string
}

export interface Exit {
  /** Null if the program was ended by a signal. */
  code: number | null
  stdout: string
  stderr: string
}

/** A document in an endless loop prints without end, so only the last part of the output is kept. */
const KEPT_CHARACTERS = 256 * 1024

/** An abort kills the program and its child processes. The promise rejects once they have ended. */
export async function run({ file, args, cwd, env, readErrors }: Command, signal: AbortSignal): Promise<Exit> {
  signal.throwIfAborted()
  const detached = process.platform !== "win32"
  const child = spawn(file, args, { cwd, env, detached, stdio: ["ignore", "pipe", "pipe"], windowsHide: true })
  const output = { stdout: "", stderr: "" }
  for (const stream of ["stdout", "stderr"] as const)
    child[stream].setEncoding("utf8").on("data", (text: string) => {
      const kept = stream === "stderr" && readErrors ? readErrors(text) : text
      output[stream] = (output[stream] + kept).slice(-KEPT_CHARACTERS)
    })

  const stop = () => killTree(child)
  signal.addEventListener("abort", stop)
  using _ = detached && child.pid !== undefined ? killWhenOrphaned(child.pid) : undefined
  try {
    await once(child, "close")
  } finally {
    signal.removeEventListener("abort", stop)
  }
  signal.throwIfAborted()
  return { code: child.exitCode, ...output }
}

/**
 * Ends TeX if this process is killed, because a document may loop forever. A guard process waits on a pipe, which the
 * system closes when this process ends. Windows ends child processes without a guard.
 */
function killWhenOrphaned(group: number): Disposable {
  const report = (error: unknown) => console.warn("Could not watch over a TeX program", error)
  const script = `read -r released || kill -s KILL -- -${group}`
  const guard = spawn("/bin/sh", ["-c", script], { env: {}, detached: true, stdio: ["pipe", "ignore", "ignore"] })
  guard.on("error", report).stdin.on("error", report)
  return { [Symbol.dispose]: () => void guard.stdin.end("\n") }
}

function killTree({ pid }: ChildProcess) {
  if (pid === undefined) return
  if (process.platform === "win32") return void killTreeOnWindows(pid)
  try {
    process.kill(-pid, "SIGKILL")
  } catch (error) {
    // The program may just have ended by itself.
    if ((error as NodeJS.ErrnoException).code !== "ESRCH") console.warn("Could not stop a TeX program", error)
  }
}
