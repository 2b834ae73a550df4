// Runs one program to its end, never through a shell.

import { type ChildProcess, spawn } from "node:child_process"
import { once } from "node:events"

export interface Command {
  file: string
  args: readonly string[]
  cwd: string
  env: NodeJS.ProcessEnv
}

export interface Exit {
  /** Null when a signal ended it. */
  code: number | null
  stdout: string
  stderr: string
}

/** A document that loops can print without end. */
const KEPT_CHARACTERS = 256 * 1024

/** An abort kills the program with all that it has started, and rejects once they are gone. */
export async function run({ file, args, cwd, env }: Command, signal: AbortSignal): Promise<Exit> {
  signal.throwIfAborted()
  const detached = process.platform !== "win32"
  const child = spawn(file, args, { cwd, env, detached, stdio: ["ignore", "pipe", "pipe"], windowsHide: true })
  const printed = { stdout: "", stderr: "" }
  for (const stream of ["stdout", "stderr"] as const)
    child[stream].setEncoding("utf8").on("data", (text: string) => {
      printed[stream] = (printed[stream] + text).slice(-KEPT_CHARACTERS)
    })

  const stop = () => killTree(child)
  signal.addEventListener("abort", stop)
  process.on("exit", stop)
  try {
    await once(child, "close")
  } finally {
    signal.removeEventListener("abort", stop)
    process.off("exit", stop)
  }
  signal.throwIfAborted()
  return { code: child.exitCode, ...printed }
}

function killTree({ pid }: ChildProcess) {
  if (pid === undefined) return
  const report = (error: unknown) => console.warn("Could not stop a TeX program", error)
  if (process.platform === "win32") {
    spawn("taskkill", ["/pid", String(pid), "/t", "/f"], { stdio: "ignore", windowsHide: true }).on("error", report)
    return
  }
  try {
    process.kill(-pid, "SIGKILL")
  } catch (error) {
    report(error)
  }
}
