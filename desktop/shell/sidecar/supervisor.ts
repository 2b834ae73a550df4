// Keeps one local agent server running for the current account, and tells the pages how to reach it.

import type { SidecarConnection } from "#common/bridge.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import type { Account } from "#desktop/shell/storage/account/layout.ts"
import { within } from "#desktop/shell/within.ts"

/** One way of running the server. It starts whatever can be stopped through `own`, so that a quit finds it in time. */
export type Launch = (account: Account, own: Own) => Promise<Launched>
export type Own = <Owned extends Listener>(start: () => Owned) => Owned
export type Supervisor = ReturnType<typeof createSupervisor>

interface Listener {
  /** Settles when nothing of the server runs any more: only then are its port and its database free. */
  stop: () => Promise<void>
}

interface Launched {
  connection: SidecarConnection
  /** Settles with the server's first answer. */
  healthy: () => Promise<void>
}

interface SupervisorInput {
  prepared: Promise<unknown>
  /** The first server's account; by default the signed-out one. */
  first?: Account
  launch: Launch
}

const HEALTH_TIMEOUT_MS = 30_000

/** Starts the first server as soon as `prepared` has settled the environment. */
export function createSupervisor(input: SupervisorInput) {
  let current: Listener | undefined
  let stopping = Promise.resolve()
  let isClosed = false
  let connection = pendingConnection()

  write("main", "sidecar connection started")
  const first = input.prepared.then(() => launch(input.first ?? null))
  first.then((server) => connection.resolve(server.connection), connection.reject)
  first.then(reportHealth).catch(logFailure("main", "sidecar start failed"))

  const own: Own = (start) => {
    if (isClosed) throw new Error("The app is quitting")
    const listener = start()
    current = listener
    return listener
  }

  async function launch(account: Account) {
    try {
      return await input.launch(account, own)
    } catch (error) {
      await stop()
      throw error
    }
  }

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
      const server = await launch(account)
      const isHealthy = await within(HEALTH_TIMEOUT_MS, server.healthy())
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

async function reportHealth({ healthy }: Launched) {
  const isHealthy = await within(HEALTH_TIMEOUT_MS, healthy())
  if (!isHealthy) write("main", "sidecar health check failed", `no answer in ${HEALTH_TIMEOUT_MS} ms`, "error")
  write("main", "loading task finished")
}
