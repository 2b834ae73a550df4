// The shells behind starter.ts. On Linux Node starts a program by forking itself, which stops the event loop for some
// 10 ms and makes every page that is written afterwards fault once. The less memory the server has by then, the less it
// costs: so it forks once, as early as it can, and the shell that it starts forks all others.

import { spawn } from "node:child_process"
import { constants, openSync } from "node:fs"
import { Socket } from "node:net"
import { createInterface } from "node:readline"
import { which } from "#server/runtime/process/which.ts"

/**
 * One program at a time. A here-string makes a pipe without a fork, and /proc lets either side open its other end. The
 * line is read by its length because bash reads up to a delimiter one byte at a time. Job control gives the
 * program its group, and is off again for the wait: that would take a pause for the end, and "wait -f" can spin for ever.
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

/** Starts another shell for each line that it reads. Before version 5.1 a here-string is a file. */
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
  /** Undefined when it has ended. */
  readonly nextLine: () => Promise<string | undefined>
  /** Whether the server waits for its answer before it ends. */
  readonly keepAlive: (isNeeded: boolean) => void
  readonly end: () => void
}

let parent: Shell | undefined
let isUsable = process.platform === "linux"
let latest: Promise<Shell | undefined> = Promise.resolve(undefined)

/** Starts the shell that starts the others. */
export function prepareShells() {
  const bash = isUsable && parent === undefined ? which("bash") : undefined
  if (bash === undefined) return
  // Each shell ends when its input does, so also after a crash of the server.
  const child = spawn(bash, ["--norc", "-c", startShells, "bash", runPrograms], {
    cwd: "/",
    env: {},
    detached: true,
    stdio: ["pipe", "pipe", "ignore"]
  })
  child.on("error", () => {}).unref()
  if (child.pid === undefined) return
  parent = shellAt(child.pid, child.stdin as Socket, child.stdout as Socket)
  parent.keepAlive(false)
}

/** Undefined where there is no bash that can do it, or when the first shell has been killed; there will be another. */
export const launchShell = () => (latest = latest.then(launch, launch))

async function launch() {
  prepareShells()
  if (parent === undefined) return undefined
  const { pid, send, nextLine, keepAlive, end } = parent
  keepAlive(true)
  const isReady = (await nextLine()) === "ready"
  const ends = isReady ? openPipes(pid, ["stdin", "stdout"]) : undefined
  if (ends !== undefined) send("\n")
  const child = ends && (await nextLine())
  keepAlive(false)
  if (ends !== undefined && child !== undefined) return shellAt(Number(child), ends.stdin, ends.stdout)
  end()
  parent = undefined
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

/** The other ends of what a ready shell has open for the next program. Undefined when it has been killed. */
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
