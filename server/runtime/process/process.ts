// Child processes for plain asynchronous code, and for libraries that want Node's own streams.

import type { ChildProcess, IOType } from "node:child_process"
import type { Stream } from "node:stream"
import { buffer } from "node:stream/consumers"
import launch from "cross-spawn"
import { onlySearchPath } from "#common/search-path.ts"
import { killTreeOnWindows } from "#common/taskkill.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { hasGroups } from "#server/runtime/process/tree.ts"

type Command = readonly string[]

export interface SpawnOptions {
  readonly cwd?: string
  readonly shell?: boolean | string
  /** Laid over the server's environment, which never brings its secrets; null is an empty one. */
  readonly env?: NodeJS.ProcessEnv | null
  readonly stdin?: IOType | Stream | number
  readonly stdout?: IOType | Stream | number
  readonly stderr?: IOType | Stream | number
  /** Makes it the leader of a process group of its own, where there are groups. */
  readonly detached?: boolean
  readonly abort?: AbortSignal
  /** What `abort` sends. */
  readonly kill?: NodeJS.Signals
  /** Milliseconds from that signal to SIGKILL; 0 is never. */
  readonly timeout?: number
}

export interface RunOptions extends Omit<SpawnOptions, "stdout" | "stderr"> {
  /** Neither an exit code nor a failed start is an error. */
  readonly nothrow?: boolean
  /** The whole of its standard input. */
  readonly input?: Uint8Array
}

interface RunResult {
  readonly code: number
  readonly stdout: Buffer
  readonly stderr: Buffer
}

/** `exited` gives 1 for a signal, and rejects when the program could not be started. */
export type Child = ChildProcess & { readonly exited: Promise<number> }

class RunFailedError extends Error {
  override readonly name = "ProcessRunFailedError"
  readonly cmd: Command
  readonly code: number
  readonly stdout: Buffer
  readonly stderr: Buffer

  constructor(cmd: Command, { code, stdout, stderr }: RunResult) {
    super(`Command failed with code ${code}: ${cmd.join(" ")}\n${stderr.toString().trim()}`.trimEnd())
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
  // Node itself can't start "npx.cmd" on Windows, or would have its arguments read as commands.
  const child = launch(program, args, {
    cwd,
    shell,
    // On Windows it would get a console window of its own.
    detached: options.detached && hasGroups,
    env: env === null ? {} : { ...commandEnvironment(), ...(!hasGroups && onlySearchPath), ...env },
    stdio: [stdin, stdout, stderr],
    windowsHide: true
  })
  // A write to a child that has died would else end the server. `exited` tells of the death.
  child.stdin?.on("error", () => {})

  let force: NodeJS.Timeout | undefined
  const end = () => {
    if (!hasGroups) return void stop(child)
    const { kill = "SIGTERM", timeout = 5000 } = options
    child.kill(kill)
    if (timeout > 0) force = setTimeout(() => child.kill("SIGKILL"), timeout)
  }
  abort?.addEventListener("abort", end, { once: true })
  const exited = new Promise<number>((resolve, reject) => {
    child.once("exit", (code, signal) => resolve(code ?? (signal === null ? 0 : 1))).on("error", reject)
  }).finally(() => {
    abort?.removeEventListener("abort", end)
    clearTimeout(force)
  })
  // Not everybody waits for it.
  exited.catch(() => {})
  return Object.assign(child, { exited })
}

/** Fails with `RunFailedError` when the exit code is not 0. */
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

/** Asks the child to end, and doesn't wait. On Windows, nobody can be asked. */
async function stop(child: ChildProcess) {
  const { pid, exitCode, signalCode } = child
  if (exitCode !== null || signalCode !== null) return
  if (hasGroups || pid === undefined || !(await killTreeOnWindows(pid))) child.kill()
}

export const Process = { spawn, run, text, stop }
