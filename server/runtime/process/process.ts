// Child processes for plain asynchronous code and for libraries that need Node's streams.

import type { ChildProcess, IOType } from "node:child_process"
import type { Stream } from "node:stream"
import { buffer } from "node:stream/consumers"
import launch from "cross-spawn"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { searchPathOnlyEnvironment } from "#common/node/search-path.ts"
import { killTreeOnWindows } from "#common/node/taskkill.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { hasGroups } from "#server/runtime/process/tree.ts"

type Command = readonly string[]

export interface SpawnOptions {
  readonly cwd?: string
  readonly shell?: boolean | string
  /** Added to the server's environment, which comes without its secrets. Null starts with an empty one. */
  readonly env?: NodeJS.ProcessEnv | null
  readonly stdin?: IOType | Stream | number
  readonly stdout?: IOType | Stream | number
  readonly stderr?: IOType | Stream | number
  /** Starts a new process group. Ignored on Windows. */
  readonly detached?: boolean
  readonly abort?: AbortSignal
  /** The signal that `abort` sends. */
  readonly kill?: NodeJS.Signals
  /** Milliseconds between that signal and SIGKILL. 0 never sends SIGKILL. */
  readonly timeout?: number
}

export interface RunOptions extends Omit<SpawnOptions, "stdout" | "stderr"> {
  /** Returns a result even for a non-zero exit code or a failed start. */
  readonly nothrow?: boolean
  /** The complete standard input. */
  readonly input?: Uint8Array
}

interface RunResult {
  readonly code: number
  readonly stdout: Buffer
  readonly stderr: Buffer
}

/** `exited` resolves to the exit code, or 1 after a signal. Rejects if the program could not be started. */
export type Child = ChildProcess & { readonly exited: Promise<number> }

class RunFailedError extends Error {
  override readonly name = "ProcessRunFailedError"
  readonly cmd: Command
  readonly code: number
  readonly stdout: Buffer
  readonly stderr: Buffer

  constructor(cmd: Command, { code, stdout, stderr }: RunResult) {
    super(`Command failed with code ${code}: ${cmd.join(" ")}\n${decodeAnyEncoding(stderr).trim()}`.trimEnd())
    this.cmd = [...cmd]
    this.code = code
    this.stdout = stdout
    this.stderr = stderr
  }
}

function spawn([program, ...args]: Command, options: SpawnOptions = {}): Child {
  const { cwd, shell, env, stdin = "ignore", stdout = "ignore", stderr = "ignore", abort } = options
  if (program === undefined) throw new Error("Command is required")
  abort?.throwIfAborted()
  // Node can't start "npx.cmd" on Windows without a shell, which would interpret the arguments.
  const child = launch(program, args, {
    cwd,
    shell,
    // On Windows, a detached process gets its own console window.
    detached: options.detached && hasGroups,
    env: env === null ? {} : { ...commandEnvironment(), ...(!hasGroups && searchPathOnlyEnvironment), ...env },
    stdio: [stdin, stdout, stderr],
    windowsHide: true
  })
  // Without a listener, writing to a child that has ended would end the server.
  child.stdin?.on("error", () => {})

  let killTimer: NodeJS.Timeout | undefined
  const end = () => {
    if (!hasGroups) return void stop(child)
    const { kill = "SIGTERM", timeout = 5000 } = options
    child.kill(kill)
    if (timeout > 0) killTimer = setTimeout(() => child.kill("SIGKILL"), timeout)
  }
  abort?.addEventListener("abort", end, { once: true })
  const exited = new Promise<number>((resolve, reject) => {
    child.once("exit", (code, signal) => resolve(code ?? (signal === null ? 0 : 1))).on("error", reject)
  }).finally(() => {
    abort?.removeEventListener("abort", end)
    clearTimeout(killTimer)
  })
  // Prevents an unhandled rejection if the caller doesn't use `exited`.
  exited.catch(() => {})
  return Object.assign(child, { exited })
}

/** Throws `RunFailedError` if the exit code is not 0. */
async function run(command: Command, { nothrow = false, input, ...options }: RunOptions = {}): Promise<RunResult> {
  const child = spawn(command, { ...options, ...(input && { stdin: "pipe" }), stdout: "pipe", stderr: "pipe" })
  if (input) child.stdin?.end(input)
  const result = await Promise.all([child.exited, buffer(child.stdout!), buffer(child.stderr!)]).then(
    ([code, stdout, stderr]) => ({ code, stdout, stderr }),
    (error: unknown) => {
      if (!nothrow) throw error
      return { code: 1, stdout: Buffer.alloc(0), stderr: Buffer.from(errorMessage(error)) }
    }
  )
  if (result.code !== 0 && !nothrow) throw new RunFailedError(command, result)
  return result
}

async function text(command: Command, options?: RunOptions) {
  const result = await run(command, options)
  return { ...result, text: result.stdout.toString() }
}

/** Sends SIGTERM and doesn't wait for the end. On Windows, kills the process tree, because there are no signals. */
async function stop(child: ChildProcess) {
  const { pid, exitCode, signalCode } = child
  if (exitCode !== null || signalCode !== null) return
  if (hasGroups || pid === undefined || !(await killTreeOnWindows(pid))) child.kill()
}

export const Process = { spawn, run, text, stop }
