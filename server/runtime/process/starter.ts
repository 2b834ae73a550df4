// Small resident shells that start programs for the server. On Linux Node starts one by forking itself, which stops the
// event loop for some 10 ms and makes every page that is written afterwards fault once; a step may need five programs.

import { spawn } from "node:child_process"
import { constants, openSync } from "node:fs"
import { Socket } from "node:net"
import { resolve, sep } from "node:path"
import { createInterface } from "node:readline"
import { type Readable } from "node:stream"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { which } from "#server/runtime/process/which.ts"

export interface Program {
  readonly command: string
  readonly args: ReadonlyArray<string>
  readonly cwd: string
  /** All of it; nothing is inherited. */
  readonly env: NodeJS.ProcessEnv
  readonly input?: string | Uint8Array | undefined
}

export interface Started {
  /** It leads a process group of its own. */
  readonly pid: number
  readonly stdout: Readable
  readonly stderr: Readable
  /** As shells count: 128 and the number of a signal. Rejects when the starter has been killed. */
  readonly exited: Promise<number>
}

/**
 * One program at a time. A here-string makes a pipe without a fork, and /proc lets either side open its other end. The
 * line is read by its length because bash reads up to a delimiter one byte at a time. Job control gives the
 * program its group, and is off again for the wait: that would take a pause for the end, and "wait -f" can spin for ever.
 */
const script = `
  while exec 3<<<'' 6<<<'' 7<<<'' && [[ -p /proc/$$/fd/3 ]] && read -u 3 && read -u 6 && read -u 7; do
    exec 4>/proc/$$/fd/6 5>/proc/$$/fd/7 6<&- 7<&-
    echo ready
    read -r length && read -r -N "$length" line || exit
    set -m
    { eval "$line"; } &
    set +m
    exec 3<&- 4>&- 5>&-
    echo $!
    wait $!
    echo $?
  done`

const maxIdle = 4
const idle: Array<Starter> = []
let isUsable = process.platform === "linux"

/** Nothing when the program is unusual or bound to fail: started in the usual way, it gets the usual errors. */
export const start = async (program: Program): Promise<Started | undefined> => {
  const line = isUsable ? lineFor(program) : undefined
  if (line === undefined || !(await isDirectory(program.cwd))) return undefined
  const starter = idle.pop() ?? (await launch())
  if (starter === undefined) return undefined
  starter.keepAlive(true)

  const pipes = openPipes(starter.pid, program.input !== undefined)
  if (pipes === undefined) return void starter.end()
  starter.send(`${Buffer.byteLength(line)}\n${line}`)
  const pid = await starter.nextLine()
  if (pid === undefined) {
    for (const pipe of Object.values(pipes)) pipe?.destroy()
    // The program may be running, so it must not be started again.
    throw lost()
  }
  const exited = starter.nextLine().then((code) => {
    if (code === undefined) throw lost()
    void rest(starter)
    return Number(code)
  })
  const { stdin, stdout, stderr } = pipes
  // A pipe can't be half closed. A program that ends before it has read all says why in its exit code.
  stdin?.on("error", () => {}).write(program.input ?? "", () => stdin.destroy())
  return { pid: Number(pid), stdout, stderr, exited }
}

const lost = () => new Error("The process that started the program has been killed")

/** Nothing for what bash would not hand on exactly: variables of its own, odd names, and its two marker bytes. */
const lineFor = ({ command, args, cwd, env, input }: Program) => {
  const path = command.indexOf(sep) > 0 ? undefined : which(command, env)
  const names = Object.keys(env).filter((name) => env[name] !== undefined)
  if (path === undefined || names.some((name) => !/^[A-Za-z_]\w*$/.test(name) || ownVariables.test(name)))
    return undefined
  // The braces have it read whole, before a locale among the variables changes how bash reads.
  const line = [
    "{",
    `cd -P -- ${quoted(resolve(cwd))} 2>&5 || exit 126`,
    "export -n PWD OLDPWD",
    ...names.map((name) => `export ${name}=${quoted(env[name]!)}`),
    `exec <${input === undefined ? "/dev/null" : "&3"} >&4 2>&5 3<&- 4>&- 5>&-`,
    `exec -a ${[command, path, ...args].map(quoted).join(" ")}`,
    "}"
  ].join("\n")
  if (Buffer.byteLength(line) > maxLineBytes) return undefined
  return ["\0", "\x01", "\x7f"].some((byte) => line.includes(byte)) ? undefined : line
}

/** The system may refuse more, and bash would tell that only by an exit code. */
const maxLineBytes = 128_000

/** SHLVL is one too, but only counts shells. */
const ownVariables =
  /^(BASH\w*|SHELLOPTS|POSIXLY_CORRECT|E?UID|PPID|GROUPS|S?RANDOM|SECONDS|EPOCH\w+|LINENO|OPTIND|HISTCMD|FUNCNAME|DIRSTACK|PIPESTATUS)$/

const quoted = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`

type Starter = NonNullable<Awaited<ReturnType<typeof launch>>>

const launch = async () => {
  const bash = which("bash")
  if (bash === undefined) return undefined
  // It ends when its input does, so also after a crash of the server.
  const child = spawn(bash, ["--norc", "-c", script], {
    cwd: "/",
    env: {},
    detached: true,
    stdio: ["pipe", "pipe", "ignore"]
  })
  child.on("error", () => {}).unref()
  if (child.pid === undefined) return undefined
  const [input, output] = [child.stdin as Socket, child.stdout as Socket]
  input.on("error", () => {}).unref()
  const lines = createInterface(output)[Symbol.asyncIterator]()
  const starter = {
    pid: child.pid,
    send: (text: string) => void input.write(text),
    /** Nothing when it has ended. */
    nextLine: async (): Promise<string | undefined> => (await lines.next()).value,
    keepAlive: (isNeeded: boolean) => void (isNeeded ? output.ref() : output.unref()),
    end: () => void input.end()
  }
  if ((await starter.nextLine()) === "ready") return starter
  // Before version 5.1 a here-string is a file.
  isUsable = false
  return undefined
}

const rest = async (starter: Starter) => {
  if ((await starter.nextLine()) !== "ready" || idle.length >= maxIdle) return starter.end()
  starter.keepAlive(false)
  idle.push(starter)
}

/** Nothing when the starter has been killed while it was idle. */
const openPipes = (pid: number, hasInput: boolean) => {
  const opened: Array<Socket> = []
  const open = (number: number, writable: boolean) => {
    const flags = (writable ? constants.O_WRONLY : constants.O_RDONLY) | constants.O_NONBLOCK
    const pipe = new Socket({ fd: openSync(`/proc/${pid}/fd/${number}`, flags), readable: !writable, writable })
    opened.push(pipe)
    return pipe
  }
  try {
    return { stdin: hasInput ? open(3, true) : undefined, stdout: open(4, false), stderr: open(5, false) }
  } catch {
    for (const pipe of opened) pipe.destroy()
    return undefined
  }
}
