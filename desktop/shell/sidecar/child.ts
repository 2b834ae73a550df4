// Controls one process of the agent server: starting, health checks and stopping.

import { setTimeout as sleep } from "node:timers/promises"
import { readOutput } from "#common/node/utility-output.ts"
import { write } from "#desktop/shell/log/log.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { checkHealth } from "#desktop/shell/sidecar/health.ts"
import type { SidecarCommand, SidecarReport, StartCommand } from "#desktop/shell/sidecar/message.ts"
import { storageTrouble } from "#desktop/shell/storage/trouble.ts"

/** The part of Electron's utility process that is used here. */
interface Child {
  on(event: "message", listener: (report: SidecarReport | undefined) => void): unknown
  on(event: "error", listener: (error: unknown) => void): unknown
  once(event: "exit", listener: (code: number) => void): unknown
  stdout: NodeJS.ReadableStream | null
  stderr: NodeJS.ReadableStream | null
  postMessage: (command: SidecarCommand) => void
}

export type Sidecar = ReturnType<typeof startSidecar>

const SIDECAR_START_STALL_TIMEOUT = 60_000
/**
 * Applies to each step of `stopSidecar`, so a stop can take 12 seconds before it fails.
 */
const STOP_TIMEOUT_MS = 6000
const HEALTH_INTERVAL_MS = 100

/** Returns immediately, so that a process can be stopped while it is still starting. */
export function startSidecar(child: Child, terminate: () => void, command: StartCommand, entryPath: string) {
  let hasExited = false
  // Set by the first call of `stop` and never cleared. It also decides whether an exit is logged
  // as expected or as a warning.
  let stopping: Promise<void> | undefined
  const exited = new Promise<number>((resolve) =>
    child.once("exit", (code) => {
      hasExited = true
      write("utility", "sidecar exited", { code }, stopping ? "info" : "warn")
      resolve(code)
    })
  )
  // Does nothing after the exit, so a failed start can call it even if the process has already
  // gone.
  const kill = () => void (hasExited || terminate())
  logOutput(child)
  child.on("message", (report) => {
    // "recovering" only announces that a repair is under way, which matters to `waitUntilReady`;
    // the user's side hears of the result.
    if (report?.type !== "damaged" || report.damage === "recovering") return
    if (report.damage === "unreadable") storageTrouble.emit("unreadable")
    else storageTrouble.emit("recovered", "conversations", report.damage)
  })

  // A start that fails or stalls also ends the process. The listeners are attached before the
  // command is posted below, so no report can be missed.
  const ready = waitUntilReady(child, exited, entryPath).catch((error: unknown) => {
    kill()
    throw error
  })
  child.postMessage(command)

  async function waitUntilHealthy() {
    // Resolves with the error instead of rejecting, because the process will exit some day, long
    // after the check has passed, and a rejection would then be unhandled.
    const exitError = exited.then((code) => new Error(`Sidecar exited before health check passed with code ${code}`))
    for (;;) {
      const probe = checkHealth(`http://${command.hostname}:${command.port}`, command.password)
      // Without the race, an exit during a probe would only be noticed after the probe. The loop
      // has no time limit of its own: it ends when a probe succeeds, a probe rejects or the
      // process exits.
      const outcome = await Promise.race([exitError, probe])
      if (outcome instanceof Error) throw outcome
      if (outcome) return
      await sleep(HEALTH_INTERVAL_MS)
    }
  }

  const request = () => child.postMessage({ type: "stop" })
  // Repeated calls share one promise, so the process is asked to stop only once. If it has already
  // exited, there is nothing to wait for.
  const stop = () => (stopping ??= hasExited ? Promise.resolve() : stopSidecar({ exited, request, kill }))

  return { ready, waitUntilHealthy, exited, stop, isStopping: () => stopping !== undefined }
}

/**
 * The first of three events decides: a ready report, an error report or the exit. Later ones have
 * no effect on the settled promise.
 */
async function waitUntilReady(child: Child, exited: Promise<number>, entryPath: string) {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  let isRecovering = false
  child.on("message", (report) => {
    // Stays true once damage has been reported, and lifts the time limit below.
    isRecovering ||= report?.type === "damaged"
    if (report?.type === "ready") resolve()
    // The report carries plain data, so its fields are copied onto a real Error.
    if (report?.type === "error") reject(Object.assign(new Error(), report.error))
  })
  void exited.then((code) => reject(new Error(`Sidecar exited before ready with code ${code}`)))
  // An error report or an early exit rejects here at once; false means only that the time is up.
  if (await resolvesWithin(SIDECAR_START_STALL_TIMEOUT, promise)) return
  // Killed, it would have to begin again.
  if (isRecovering) return promise
  throw new Error(`Sidecar did not become ready within ${SIDECAR_START_STALL_TIMEOUT}ms: ${entryPath}`)
}

/**
 * Asks first and terminates second, each followed by a wait. A process that exits within 6 seconds
 * of the request is never killed.
 */
async function stopSidecar(child: { exited: Promise<unknown>; request: () => void; kill: () => void }) {
  for (const step of [child.request, child.kill]) {
    step()
    if (await resolvesWithin(STOP_TIMEOUT_MS, child.exited)) return
  }
  throw new Error("Sidecar did not exit after termination")
}

/**
 * The listener for "error" is needed even though it only logs: an event emitter throws if that
 * event has no listener.
 */
function logOutput(child: Child) {
  readOutput(child, (text) => write("server", text), logErrorOutput)
  child.on("error", (error) => logErrorOutput(`utility process error: ${String(error)}`))
}

export const logErrorOutput = (text: string) => write("server", text, undefined, "warn")
