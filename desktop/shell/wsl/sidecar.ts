// An agent server inside a distribution. Windows passes the ports of its distributions on to its own loopback address.

import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process"
import { randomUUID } from "node:crypto"
import { createInterface } from "node:readline"
import { setTimeout as sleep } from "node:timers/promises"
import { freePort } from "#desktop/shell/free-port.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import { checkHealth } from "#desktop/shell/sidecar/health.ts"
import { USERNAME } from "#desktop/shell/sidecar/message.ts"
import { within } from "#desktop/shell/within.ts"
import { inDistro, quote } from "#desktop/shell/wsl/distro.ts"
import { findKestrune } from "#desktop/shell/wsl/probe.ts"
import { systemProgram, wslEnvironment } from "#desktop/shell/wsl/run.ts"

export type WslSidecar = Awaited<ReturnType<typeof spawnWslSidecar>>

interface StartOptions {
  packaged: boolean
  healthTimeoutMs?: number
  /** Ends the start. */
  signal: AbortSignal
  onLine?: (line: OutputLine) => void
}

interface OutputLine {
  stream: "stdout" | "stderr"
  text: string
}

interface Exit {
  code: number | null
  signal: NodeJS.Signals | null
}

const HEALTH_INTERVAL_MS = 200
const STOP_TIMEOUT_MS = 3000
const RECENT_LINES = 12
const PORT_ATTEMPTS = 5
/** In the server's words. */
const PORT_TAKEN = "another program uses that port"

/** Answers once the server does. */
export async function spawnWslSidecar(distro: string, options: StartOptions) {
  const { signal } = options
  const program = await findKestrune(distro, { signal })
  if (!program) throw new Error(nativeT("desktop.wsl.error.kestruneNotInstalled", { distro }))
  for (let attempt = 1; ; attempt++) {
    try {
      return await start(distro, program, options)
    } catch (error) {
      // Another program can take a free port before the server has bound it.
      if (signal.aborted || attempt === PORT_ATTEMPTS || !String(error).includes(PORT_TAKEN)) throw error
    }
  }
}

/** One that fails leaves no process behind. */
async function start(distro: string, program: string, options: StartOptions) {
  const { packaged, healthTimeoutMs = 30_000, signal, onLine } = options
  const port = await freePort(nativeT("desktop.wsl.error.failedPort"))
  signal.throwIfAborted()

  const [url, password] = [`http://127.0.0.1:${port}`, randomUUID()]
  const server = launch(distro, startScript({ program, port, password, packaged }), onLine)
  const waiting = new AbortController()
  try {
    const outcome = Promise.race([untilHealthy(url, password, waiting.signal), server.failed, rejectsOnAbort(signal)])
    if (await within(healthTimeoutMs, outcome))
      return { url, username: USERNAME, password, exited: server.exited, stop: server.stop }
    throw new Error(nativeT("desktop.wsl.error.healthTimeout", { distro, timeout: healthTimeoutMs }))
  } catch (error) {
    await server.stop()
    throw error
  } finally {
    waiting.abort()
  }
}

export const exitMessage = ({ code, signal }: Exit) =>
  nativeT("desktop.wsl.error.exited", { reason: signal ?? code ?? "?" })

/** Its credentials are in the script, as everybody may read a command line. */
function launch(distro: string, script: string, onLine?: (line: OutputLine) => void) {
  const child = spawn(systemProgram("wsl.exe"), inDistro(distro, "bash", "-se"), {
    env: wslEnvironment(),
    windowsHide: true
  })
  // A program that ends early leaves the script unread.
  child.stdin.on("error", () => undefined).write(script)

  const recent: string[] = []
  forwardLines(child, (line) => {
    if (!line.text.trim()) return
    recent.push(`[${line.stream}] ${line.text}`)
    recent.splice(0, recent.length - RECENT_LINES)
    onLine?.(line)
  })

  const exited = new Promise<Exit>((resolve) => {
    child.once("error", () => resolve({ code: null, signal: null }))
    child.once("exit", (code, signal) => resolve({ code, signal }))
  })
  // By then all of its output has been read.
  const failed = new Promise<never>((_, reject) => {
    child.once("error", reject)
    child.once("close", (code, signal) => reject(new Error([exitMessage({ code, signal }), ...recent].join("\n"))))
  })
  failed.catch(() => undefined)

  async function stop() {
    child.stdin.end()
    await within(2 * STOP_TIMEOUT_MS, exited)
    child.kill("SIGKILL")
    await within(STOP_TIMEOUT_MS, exited)
  }

  return { exited, failed, stop }
}

function forwardLines(child: ChildProcessWithoutNullStreams, onLine: (line: OutputLine) => void) {
  for (const stream of ["stdout", "stderr"] as const)
    createInterface({ input: child[stream] }).on("line", (text) => onLine({ stream, text }))
}

function startScript(server: { program: string; port: number; password: string; packaged: boolean }) {
  const level = server.packaged ? "WARN" : "INFO"
  const program = `${quote(server.program)} --print-logs --log-level ${level} serve --hostname 0.0.0.0 --port ${server.port}`
  // What runs in a distribution outlives the program of Windows that has started it, and so a crash of this app. Hence it
  // ends with its input, which stays open until then. All of this is one line, or the next would be read as input.
  const watch = "(cat; kill $$ && sleep 3 && kill -KILL $$) <&0 >/dev/null 2>&1"
  // The programs of Windows are on the path too, and would be found in place of missing ones.
  return `set -euo pipefail
cd ~ 2>/dev/null || cd /
PATH=$(set -f; IFS=:; for entry in $PATH; do case $entry in /mnt/*) ;; *) printf '%s:' "$entry" ;; esac; done)
export PATH="\${PATH%:}"
export WSLENV=
export KESTRUNE_EXPERIMENTAL_DISABLE_FILEWATCHER=true
export KESTRUNE_CLIENT=desktop
export KESTRUNE_SERVER_USERNAME=${quote(USERNAME)}
export KESTRUNE_SERVER_PASSWORD=${quote(server.password)}
export XDG_STATE_HOME="$HOME/.local/state"
${watch} & exec ${program} </dev/null
`
}

async function untilHealthy(url: string, password: string, signal: AbortSignal) {
  while (!signal.aborted && !(await checkHealth(url, password)))
    await sleep(HEALTH_INTERVAL_MS, undefined, { signal }).catch(() => undefined)
}

const rejectsOnAbort = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason), { once: true }))
