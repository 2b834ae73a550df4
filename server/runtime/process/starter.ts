// Starts programs through resident shells, because forking the server is slow and a step may need five programs.

import { spawn } from "node:child_process"
import { once } from "node:events"
import { constants } from "node:os"
import { resolve, sep } from "node:path"
import type { Readable } from "node:stream"
import { quoteForShell } from "#common/text/quote-for-shell.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { launchShell, openPipes, type Shell } from "#server/runtime/process/resident-shell.ts"
import { hasGroups } from "#server/runtime/process/tree.ts"
import { which } from "#server/runtime/process/which.ts"

export interface Program {
  readonly command: string
  readonly args: readonly string[]
  readonly cwd: string
  /** The complete environment. Nothing is inherited. */
  readonly env: NodeJS.ProcessEnv
  readonly input?: string | Uint8Array | undefined
}

export interface StartedProgram {
  /** Also the id of the program's process group. */
  readonly pid: number
  readonly stdout: Readable
  readonly stderr: Readable
  /** The exit code, or 128 plus the number of the signal. Rejects if the shell was killed. */
  readonly exited: Promise<number>
}

const maxIdle = 4
const idleShells: Promise<Shell | undefined>[] = []

/** Starts two shells in advance, because opening a folder runs two git processes at once. */
export function prepareStarters() {
  for (let count = 0; count < 2; count++) idleShells.push(launch().catch(() => undefined))
}

/** Returns undefined if the caller has to start the program directly. This includes failures, for the usual errors. */
export async function startThroughShell(program: Program): Promise<StartedProgram | undefined> {
  const line = process.platform === "linux" ? shellLineFor(program) : undefined
  if (line === undefined || !(await isDirectory(program.cwd))) return undefined
  const starter = await (idleShells.shift() ?? launch())
  if (starter === undefined) return undefined
  starter.keepAlive(true)

  const { input } = program
  const pipes = openPipes(starter.pid, input === undefined ? ["stdout", "stderr"] : ["stdin", "stdout", "stderr"])
  if (pipes === undefined) return void starter.end()
  starter.send(`${Buffer.byteLength(line)}\n${line}`)
  const pid = await starter.nextLine()
  if (pid === undefined) {
    for (const pipe of Object.values(pipes)) pipe.destroy()
    // The program may be running, so it must not be started again.
    throw starterKilledError()
  }
  const exited = starter.nextLine().then((code) => {
    if (code === undefined) throw starterKilledError()
    void reuseStarter(starter)
    return Number(code)
  })
  const { stdin, stdout, stderr } = pipes
  // Destroyed after the write, because `end` doesn't close this pipe. Ignores errors: the program may end early.
  if (input !== undefined) stdin.on("error", () => {}).write(input, () => stdin.destroy())
  return { pid: Number(pid), stdout, stderr, exited }
}

/** Starts a program through a shell if possible, or else directly. Without a terminal, it can't ask for a password. */
export const startProgram = async (program: Program): Promise<StartedProgram> =>
  (await startThroughShell(program)) ?? startDirectly(program)

async function startDirectly({ command, args, cwd, env, input }: Program): Promise<StartedProgram> {
  const child = spawn(command, args, { cwd, env, detached: hasGroups, windowsHide: true })
  await once(child, "spawn")
  // Ignores errors, because the program may end before it has read everything.
  child.stdin.on("error", () => {}).end(input)
  const exited = once(child, "exit").then(
    ([code, signal]): number => code ?? 128 + constants.signals[signal as NodeJS.Signals]
  )
  return { pid: child.pid!, stdout: child.stdout, stderr: child.stderr, exited }
}

const starterKilledError = () => new Error("The process that started the program has been killed")

/** Returns undefined if bash would change something: its own variables, unusual names, and its two marker bytes. */
function shellLineFor({ command, args, cwd, env, input }: Program) {
  const path = command.indexOf(sep) > 0 ? undefined : which(command, env)
  const names = Object.keys(env).filter((name) => env[name] !== undefined)
  if (path === undefined || names.some((name) => !/^[A-Za-z_]\w*$/.test(name) || ownVariables.test(name)))
    return undefined
  // With the braces, bash parses all lines before an exported locale changes how it reads them.
  const line = [
    "{",
    `cd -P -- ${quoteForShell(resolve(cwd))} 2>&5 || exit 126`,
    "export -n PWD OLDPWD",
    ...names.map((name) => `export ${name}=${quoteForShell(env[name]!)}`),
    `exec <${input === undefined ? "/dev/null" : "&3"} >&4 2>&5 3<&- 4>&- 5>&-`,
    `exec -a ${[command, path, ...args].map(quoteForShell).join(" ")}`,
    "}"
  ].join("\n")
  if (Buffer.byteLength(line) > maxLineBytes) return undefined
  return ["\0", "\x01", "\x7f"].some((byte) => line.includes(byte)) ? undefined : line
}

/** The system may refuse longer arguments, which bash would only report as an exit code. */
const maxLineBytes = 128_000

/** Variables that bash sets itself. SHLVL is not included, because a different value does no harm. */
const ownVariables =
  /^(BASH\w*|SHELLOPTS|POSIXLY_CORRECT|E?UID|PPID|GROUPS|S?RANDOM|SECONDS|EPOCH\w+|LINENO|OPTIND|HISTCMD|FUNCNAME|DIRSTACK|PIPESTATUS)$/

async function launch() {
  const starter = await launchShell()
  if ((await starter?.nextLine()) !== "ready") return undefined
  starter?.keepAlive(false)
  return starter
}

async function reuseStarter(starter: Shell) {
  if ((await starter.nextLine()) !== "ready" || idleShells.length >= maxIdle) return starter.end()
  starter.keepAlive(false)
  idleShells.push(Promise.resolve(starter))
}
