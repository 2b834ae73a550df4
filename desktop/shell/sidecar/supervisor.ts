// Keeps one local agent server running for the current account, and tells the pages how to reach it.

import { randomUUID } from "node:crypto"
import type { SidecarConnection } from "#common/bridge.ts"
import { freePort } from "#desktop/shell/free-port.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import type { Account } from "#desktop/shell/storage/account/layout.ts"
import { within } from "#desktop/shell/within.ts"
import type { Sidecar } from "./child.ts"
import { USERNAME } from "./message.ts"

export type Spawn = (address: { hostname: string; port: number; password: string }, account: Account) => Sidecar
export type Supervisor = ReturnType<typeof createSupervisor>

interface SupervisorInput {
  prepared: Promise<unknown>
  /** The first server's account; by default the signed-out one. */
  first?: Account
  spawn: Spawn
  onCrash: (code: number) => void
}

const HOSTNAME = "127.0.0.1"
const HEALTH_TIMEOUT_MS = 30_000
const PORT_ATTEMPTS = 5

/** Starts the first server as soon as `prepared` has settled the environment. */
export function createSupervisor(input: SupervisorInput) {
  let current: Sidecar | undefined
  let stopping = Promise.resolve()
  let isClosed = false
  let connection = pendingConnection()

  write("main", "sidecar connection started")
  const first = input.prepared.then(() => launch(input.first ?? null))
  first.then((server) => connection.resolve(server.connection), connection.reject)
  first.then(({ sidecar }) => reportHealth(sidecar)).catch(logFailure("main", "sidecar start failed"))

  async function launch(account: Account, earlierPort?: number) {
    const fixedPort = configuredPort()
    for (let attempt = 1; ; attempt++) {
      const port = fixedPort ?? (attempt === 1 && earlierPort ? earlierPort : await freePort())
      if (isClosed) throw new Error("The app is quitting")
      const [url, password] = [`http://${HOSTNAME}:${port}`, randomUUID()]
      write("main", "spawning sidecar", { url })
      const sidecar = (current = input.spawn({ hostname: HOSTNAME, port, password }, account))
      try {
        await sidecar.ready
        void sidecar.exited.then((code) => current === sidecar && input.onCrash(code))
        return { sidecar, port, connection: { url, username: USERNAME, password } }
      } catch (error) {
        await stop()
        // Another program can take a free port before the child has bound it.
        if (fixedPort !== undefined || attempt === PORT_ATTEMPTS || !isPortTaken(error)) throw error
      }
    }
  }

  /** Settles when the process has exited: only then are its port and its database free. */
  function stop() {
    if (current) stopping = current.stop()
    current = undefined
    return stopping
  }

  /** From its end until `startAccountServer` has finished, a page that asks for the connection waits. */
  async function stopForSwitch() {
    await first
    await stop()
    connection = pendingConnection()
  }

  async function startAccountServer(account: Account) {
    if (current) throw new Error("Previous account service has not stopped")
    try {
      const server = await launch(account, (await first).port)
      const isHealthy = await within(HEALTH_TIMEOUT_MS, server.sidecar.healthy())
      if (!isHealthy) throw new Error("Account service health check timed out")
      connection.resolve(server.connection)
    } catch (error) {
      connection.reject(error)
      await stop()
      throw error
    }
  }

  return {
    connection: () => connection.promise,
    stopForSwitch,
    startAccountServer,
    /** Stops the server for good, also one that is still starting. */
    close() {
      isClosed = true
      return stop()
    }
  }
}

function pendingConnection() {
  const pending = Promise.withResolvers<SidecarConnection>()
  // Whoever started the server reports the failure; a page may ask for it much later.
  pending.promise.catch(() => undefined)
  return pending
}

async function reportHealth(sidecar: Sidecar) {
  const isHealthy = await within(HEALTH_TIMEOUT_MS, sidecar.healthy())
  if (!isHealthy) write("main", "sidecar health check failed", `no answer in ${HEALTH_TIMEOUT_MS} ms`, "error")
  write("main", "loading task finished")
}

function configuredPort() {
  const port = Number.parseInt(process.env["KESTRUNE_PORT"] ?? "", 10)
  // Port 0 asks for a free one.
  return port || undefined
}

const isPortTaken = (error: unknown) => error instanceof Error && "code" in error && error.code === "EADDRINUSE"
