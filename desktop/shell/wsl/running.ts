// Runs at most one agent server for each id. A new start replaces the previous one.

import type { WslServerConfig, WslServerRuntime } from "#common/bridge/wsl.ts"
import { write } from "#desktop/shell/log/log.ts"
import { exitMessage, spawnWslSidecar, type WslSidecar } from "#desktop/shell/wsl/sidecar.ts"

interface Attempt {
  abort: AbortController
  sidecar: Promise<WslSidecar>
}

export function createRunningServers(packaged: boolean, onRuntime: (id: string, runtime: WslServerRuntime) => void) {
  const attempts = new Map<string, Attempt>()

  /** Starts a server. It never throws: a failure is reported as the server's runtime state. */
  async function start({ id, distro }: WslServerConfig) {
    const abort = new AbortController()
    const { signal } = abort
    const onLine = ({ stream, text }: { stream: string; text: string }) =>
      write("wsl", stream, { id, message: text }, stream === "stderr" ? "warn" : "info")
    const sidecar = stop(id).then(() => spawnWslSidecar(distro, { packaged, signal, onLine }))
    const attempt = { abort, sidecar }
    attempts.set(id, attempt)
    const isCurrent = () => attempts.get(id) === attempt
    function fail(event: string, message: string, details?: object) {
      if (!isCurrent()) return
      attempts.delete(id)
      write("wsl", event, { id, distro, message, ...details }, "error")
      onRuntime(id, { kind: "failed", message })
    }

    write("wsl", "wsl sidecar starting", { id, distro })
    onRuntime(id, { kind: "starting" })
    try {
      const { url, username, password, exited } = await sidecar
      // The attempt that has replaced this one stops the server.
      if (!isCurrent()) return
      write("wsl", "wsl sidecar ready", { id, distro, url })
      onRuntime(id, { kind: "ready", url, username, password })
      void exited.then((exit) => fail("wsl sidecar exited", exitMessage(exit), exit))
    } catch (error) {
      fail("wsl sidecar failed to start", error instanceof Error ? error.message : String(error))
    }
  }

  /** Deletes the attempt first, so that the end of its process isn't reported as a failure. */
  async function stop(id: string) {
    const attempt = attempts.get(id)
    attempts.delete(id)
    attempt?.abort.abort()
    const sidecar = await attempt?.sidecar.catch(() => undefined)
    await sidecar?.stop()
  }

  return { start, stop, stopAll: () => Promise.all([...attempts.keys()].map(stop)) }
}
