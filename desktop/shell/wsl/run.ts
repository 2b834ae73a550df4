// Runs the Windows programs that manage WSL. A program that exits with an error code is returned as a result, not
// thrown.

import { spawn } from "node:child_process"
import { existsSync } from "node:fs"
import { join } from "node:path"
import { nativeT } from "#desktop/shell/native-text.ts"
import { decodeOutput } from "#desktop/shell/wsl/output.ts"

/** The first command starts the virtual machine, which may be slow on an old computer. */
const DEFAULT_WSL_TIMEOUT_MS = 60_000
/** Installing a distribution downloads about half a gigabyte. */
export const DEFAULT_WSL_INSTALL_TIMEOUT_MS = 60 * 60_000

export interface RunOptions {
  signal?: AbortSignal | undefined
  timeoutMs?: number
}

export interface CommandResult {
  /** Null if the process was ended by a signal. */
  code: number | null
  signal: string | null
  stdout: string
  stderr: string
}

export interface RunFailure extends NodeJS.ErrnoException {
  /** The program's output until the time-out. */
  output?: Pick<CommandResult, "stdout" | "stderr">
}

/**
 * Returns the program's full path. Without it, Windows would first search the folder from which the app was started.
 */
export function systemProgram(name: string, folder = "") {
  const path = join(process.env["SystemRoot"] ?? "", "System32", folder, name)
  return process.env["SystemRoot"] && existsSync(path) ? path : name
}

/** Without WSL_UTF8, current versions of WSL print their own messages in UTF-16 between a program's output in UTF-8. */
export const wslEnvironment = () => ({ ...process.env, WSL_UTF8: "1" })

export function runCommand(program: string, args: string[], options: RunOptions = {}) {
  const { signal, timeoutMs = DEFAULT_WSL_TIMEOUT_MS } = options
  const { promise, resolve, reject } = Promise.withResolvers<CommandResult>()
  const child = spawn(program, args, {
    stdio: ["ignore", "pipe", "pipe"],
    env: wslEnvironment(),
    windowsHide: true,
    signal,
    killSignal: "SIGKILL"
  })
  const stdout = collect(child.stdout)
  const stderr = collect(child.stderr)
  const output = () => ({ stdout: stdout(), stderr: stderr() })
  const timer = setTimeout(() => {
    reject(Object.assign(timeoutError(program, args, timeoutMs), { output: output() }) satisfies RunFailure)
    child.kill("SIGKILL")
  }, timeoutMs)
  child.on("error", reject)
  child.once("close", (code, signal) => resolve({ code, signal, ...output() }))
  return promise.finally(() => clearTimeout(timer))
}

function collect(stream: NodeJS.ReadableStream) {
  const chunks: Buffer[] = []
  stream.on("data", (chunk: Buffer) => chunks.push(chunk))
  return () => decodeOutput(Buffer.concat(chunks))
}

/** Runs a program in a pseudo-terminal, which some installers need. `stdout` contains everything it has shown. */
export async function runInteractiveCommand(program: string, args: string[], options: RunOptions = {}) {
  const { signal, timeoutMs = DEFAULT_WSL_INSTALL_TIMEOUT_MS } = options
  signal?.throwIfAborted()
  const { spawn } = await import("@lydell/node-pty")
  const { promise, resolve, reject } = Promise.withResolvers<CommandResult>()
  const child = spawn(program, args, {
    name: "xterm-color",
    cols: 80,
    rows: 24,
    cwd: process.cwd(),
    env: wslEnvironment()
  })
  const fail = (error: Error) => {
    reject(error)
    kill(child)
  }
  const abort = () => fail(new DOMException("Aborted", "AbortError"))
  const timer = setTimeout(() => fail(timeoutError(program, args, timeoutMs)), timeoutMs)
  signal?.addEventListener("abort", abort)

  let stdout = ""
  child.onData((text) => (stdout += text))
  child.onExit(({ exitCode }) => resolve({ code: exitCode, signal: null, stdout, stderr: "" }))
  return promise.finally(() => {
    clearTimeout(timer)
    signal?.removeEventListener("abort", abort)
  })
}

function kill(child: { kill: () => void }) {
  try {
    child.kill()
  } catch {
    // The process has already ended.
  }
}

const timeoutError = (command: string, args: string[], timeout: number) =>
  new Error(nativeT("desktop.wsl.error.commandTimeout", { command, args: args.join(" "), timeout }))
