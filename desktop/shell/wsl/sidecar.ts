// Runs an agent server inside a distribution. Windows forwards the distribution's ports to its own loopback address.

import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process"
import { randomUUID } from "node:crypto"
import { createInterface } from "node:readline"
import { setTimeout as sleep } from "node:timers/promises"
import { quoteForShell } from "#common/text/quote-for-shell.ts"
import { findFreePort } from "#desktop/shell/free-port.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { checkHealth } from "#desktop/shell/sidecar/health.ts"
import { USERNAME } from "#desktop/shell/sidecar/message.ts"
import { distroArguments } from "#desktop/shell/wsl/distro.ts"
import { findKestrune } from "#desktop/shell/wsl/probe.ts"
import { systemProgram, wslEnvironment } from "#desktop/shell/wsl/run.ts"

export type WslSidecar = Awaited<ReturnType<typeof spawnWslSidecar>>

interface StartOptions {
  packaged: boolean
  healthTimeoutMs?: number
  /** Cancels the start. */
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
/** A part of the server's error message. */
const PORT_TAKEN = "another program uses that port"

/** Starts the server, and returns when it answers. */
export async function spawnWslSidecar(distro: string, options: StartOptions) {
  const { signal } = options
  const program = await findKestrune(distro, { signal })
  if (!program) throw new Error(nativeT("desktop.wsl.error.kestruneNotInstalled", { distro }))
  for (let attempt = 1; ; attempt++) {
    try {
      return await start(distro, program, options)
    } catch (error) {
      // Another program may take the free port before the server has bound it.
      if (signal.aborted || attempt === PORT_ATTEMPTS || !String(error).includes(PORT_TAKEN)) throw error
    }
  }
}

/** Starts the server on a free port. If that fails, no process is left behind. */
async function start(distro: string, program: string, options: StartOptions) {
  const { packaged, healthTimeoutMs = 30_000, signal, onLine } = options
  const port = await findFreePort(nativeT("desktop.wsl.error.failedPort"))
  signal.throwIfAborted()

  const url = `http://127.0.0.1:${port}`
  const password = randomUUID()
  const server = launch(distro, startScript({ program, port, password, packaged }), onLine)
  const controller = new AbortController()
  try {
    const outcome = Promise.race([
      waitUntilHealthy(url, password, controller.signal),
      server.failed,
      rejectOnAbort(signal)
    ])
    if (await resolvesWithin(healthTimeoutMs, outcome))
      return { url, username: USERNAME, password, exited: server.exited, stop: server.stop }
    throw new Error(nativeT("desktop.wsl.error.healthTimeout", { distro, timeout: healthTimeoutMs }))
  } catch (error) {
    await server.stop()
    throw error
  } finally {
    controller.abort()
  }
}

export const exitMessage = ({ code, signal }: Exit) =>
  nativeT("desktop.wsl.error.exited", { reason: signal ?? code ?? "?" })

/**
 * Runs the start script. It is sent through stdin because it contains the password, and command lines are visible to
 * other programs.
 */
function launch(distro: string, script: string, onLine?: (line: OutputLine) => void) {
  const child = spawn(systemProgram("wsl.exe"), distroArguments(distro, "bash", "-se"), {
    env: wslEnvironment(),
    windowsHide: true
  })
  // An error is expected if the program ends before it has read the script.
  child.stdin.on("error", () => undefined).write(script)

  const recentLines: string[] = []
  forwardLines(child, (line) => {
    if (!line.text.trim()) return
    recentLines.push(`[${line.stream}] ${line.text}`)
    recentLines.splice(0, recentLines.length - RECENT_LINES)
    onLine?.(line)
  })

  const exited = new Promise<Exit>((resolve) => {
    child.once("error", () => resolve({ code: null, signal: null }))
    child.once("exit", (code, signal) => resolve({ code, signal }))
  })
  // The "close" event comes after all output has been read.
  const failed = new Promise<never>((_, reject) => {
    child.once("error", reject)
    child.once("close", (code, signal) => reject(new Error([exitMessage({ code, signal }), ...recentLines].join("\n"))))
  })
  failed.catch(() => undefined)

  async function stop() {
    child.stdin.end()
    await resolvesWithin(2 * STOP_TIMEOUT_MS, exited)
    child.kill("SIGKILL")
    await resolvesWithin(STOP_TIMEOUT_MS, exited)
  }

  return { exited, failed, stop }
}

function forwardLines(child: ChildProcessWithoutNullStreams, onLine: (line: OutputLine) => void) {
  for (const stream of ["stdout", "stderr"] as const)
    createInterface({ input: child[stream] }).on("line", (text) => onLine({ stream, text }))
}

function startScript(server: { program: string; port: number; password: string; packaged: boolean }) {
  const level = server.packaged ? "WARN" : "INFO"
  const program = `${quoteForShell(server.program)} --print-logs --log-level ${level} serve --hostname 0.0.0.0 --port ${server.port}`
  // Ends the server when its input closes. A process in a distribution would otherwise survive the Windows program that
  // has started it, and so a crash of this app. The whole command must be on one line, because the shell reads its next
  // line from the same input.
  const watch = "(cat; kill $$ && sleep 3 && kill -KILL $$) <&0 >/dev/null 2>&1"
  // Windows programs are also on PATH, and would be used in place of missing Linux ones, so their folders are removed.
  return `set -euo pipefail
cd ~ 2>/dev/null || cd /
PATH=$(set -f; IFS=:; for entry in $PATH; do case $entry in /mnt/*) ;; *) printf '%s:' "$entry" ;; esac; done)
export PATH="\${PATH%:}"
export WSLENV=
export KESTRUNE_EXPERIMENTAL_DISABLE_FILEWATCHER=true
export KESTRUNE_CLIENT=desktop
export KESTRUNE_SERVER_USERNAME=${quoteForShell(USERNAME)}
export KESTRUNE_SERVER_PASSWORD=${quoteForShell(server.password)}
export XDG_STATE_HOME="$HOME/.local/state"
${watch} & exec ${program} </dev/null
`
}

async function waitUntilHealthy(url: string, password: string, signal: AbortSignal) {
  while (!signal.aborted && !(await checkHealth(url, password)))
    await sleep(HEALTH_INTERVAL_MS, undefined, { signal }).catch(() => undefined)
}

const rejectOnAbort = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason), { once: true }))
