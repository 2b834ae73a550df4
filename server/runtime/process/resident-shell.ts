// The shells that `starter.ts` uses. On Linux, Node starts a program by forking itself. This blocks the event loop for
// about 10 ms and causes page faults afterwards, and it gets slower the more memory the server uses. So the server
// forks only once, as early as possible, and the shell that it starts forks all others.

import { spawn } from "node:child_process"
import { constants, openSync } from "node:fs"
import { Socket } from "node:net"
import { createInterface } from "node:readline"
import { which } from "#server/runtime/process/which.ts"

/**
 * Runs one program at a time. A here-string creates a pipe without a fork, and /proc lets each side open the other end.
 * The line is read by its length, because bash reads up to a delimiter one byte at a time. Job control (`set -m`) gives
 * the program its own process group. It is off during `wait`, which would otherwise return when the program is paused;
 * "wait -f" can loop forever.
 */
const runPrograms = `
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

/** Starts another shell for each line that it reads. Ends before bash 5.1, where a here-string is not a pipe. */
const startShells = `
  set -m
  while exec 3<<<'' 6<<<'' && [[ -p /proc/$$/fd/3 ]] && read -u 3 && read -u 6; do
    exec 4>/proc/$$/fd/6 6<&-
    echo ready
    read || exit
    "$BASH" --norc -c "$1" <&3 >&4 3<&- 4>&- &
    exec 3<&- 4>&-
    echo $!
  done`

export interface Shell {
  readonly pid: number
  readonly send: (text: string) => void
  /** Returns undefined if the shell has ended. */
  readonly nextLine: () => Promise<string | undefined>
  /** Sets whether the server may not exit while it waits for the shell's answer. */
  readonly keepAlive: (isNeeded: boolean) => void
  readonly end: () => void
}

let firstShell: Shell | undefined
let isUsable = process.platform === "linux"
let latestLaunch: Promise<Shell | undefined> = Promise.resolve(undefined)

/** Starts the first shell, which starts all others. */
export function prepareShells() {
  const bash = isUsable && firstShell === undefined ? which("bash") : undefined
  if (bash === undefined) return
  // The shells end when their input is closed, and so also after a crash of the server.
  const child = spawn(bash, ["--norc", "-c", startShells, "bash", runPrograms], {
    cwd: "/",
    env: {},
    detached: true,
    stdio: ["pipe", "pipe", "ignore"]
  })
  child.on("error", () => {}).unref()
  if (child.pid === undefined) return
  firstShell = shellAt(child.pid, child.stdin as Socket, child.stdout as Socket)
  firstShell.keepAlive(false)
}

/** Returns undefined without a suitable bash, or if the first shell was killed. The next call starts a new one. */
export const launchShell = () => (latestLaunch = latestLaunch.then(launch, launch))

async function launch() {
  prepareShells()
  if (firstShell === undefined) return undefined
  const { pid, send, nextLine, keepAlive, end } = firstShell
  keepAlive(true)
  const isReady = (await nextLine()) === "ready"
  const openedPipes = isReady ? openPipes(pid, ["stdin", "stdout"]) : undefined
  if (openedPipes !== undefined) send("\n")
  const child = openedPipes && (await nextLine())
  keepAlive(false)
  if (openedPipes !== undefined && child !== undefined)
    return shellAt(Number(child), openedPipes.stdin, openedPipes.stdout)
  end()
  firstShell = undefined
  isUsable = isReady
  return undefined
}

function shellAt(pid: number, input: Socket, output: Socket): Shell {
  input.on("error", () => {}).unref()
  const lines = createInterface(output)[Symbol.asyncIterator]()
  return {
    pid,
    send: (text) => void input.write(text),
    nextLine: async () => (await lines.next()).value,
    keepAlive: (isNeeded) => void (isNeeded ? output.ref() : output.unref()),
    end: () => void input.end()
  }
}

const pipes = {
  stdin: [3, constants.O_WRONLY],
  stdout: [4, constants.O_RDONLY],
  stderr: [5, constants.O_RDONLY]
} as const

/** Opens the other ends of the pipes that a shell has prepared. Returns undefined if the shell was killed. */
export function openPipes<Name extends keyof typeof pipes>(pid: number, names: readonly Name[]) {
  const opened: Partial<Record<Name, Socket>> = {}
  try {
    for (const name of names) {
      const [number, access] = pipes[name]
      const fd = openSync(`/proc/${pid}/fd/${number}`, access | constants.O_NONBLOCK)
      opened[name] = new Socket({ fd, readable: name !== "stdin", writable: name === "stdin" })
    }
    return opened as Record<Name, Socket>
  } catch {
    for (const name of names) opened[name]?.destroy()
    return undefined
  }
}
