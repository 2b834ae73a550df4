// Runs one local agent server for the current account, and tells the pages how to reach it.

import type { SidecarConnection } from "#common/bridge/bridge.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import type { Account } from "#desktop/shell/storage/account/layout.ts"

/**
 * A way of running the server. Everything that must be stopped has to be started through `startTracked`, so that a
 * quit can always stop it.
 */
export type Launch = (account: Account, startTracked: StartTracked) => Promise<Launched>
export type StartTracked = <Owned extends Listener>(start: () => Owned) => Owned
export type Supervisor = ReturnType<typeof createSupervisor>

interface Listener {
  /** Settles when the server has ended completely. Only then are its port and database free. */
  stop: () => Promise<void>
}

interface Launched {
  connection: SidecarConnection
  /** Settles when the server answers for the first time. */
  waitUntilHealthy: () => Promise<void>
}

interface SupervisorInput {
  environmentReady: Promise<unknown>
  /** The account of the first server. By default, nobody is signed in. */
  firstAccount?: Account
  launch: Launch
}

const HEALTH_TIMEOUT_MS = 30_000

/** Starts the first server when `environmentReady` has settled. */
export function createSupervisor(input: SupervisorInput) {
  let currentServer: Listener | undefined
  let stopping = Promise.resolve()
  let isClosed = false
  let connection = pendingConnection()

  write("main", "sidecar connection started")
  const firstServer = input.environmentReady.then(() => launch(input.firstAccount ?? null))
  firstServer.then((server) => connection.resolve(server.connection), connection.reject)
  firstServer.then(reportHealth).catch(logFailure("main", "sidecar start failed"))

  const startTracked: StartTracked = (start) => {
    if (isClosed) throw new Error("The app is quitting")
    const listener = start()
    currentServer = listener
    return listener
  }

  async function launch(account: Account) {
    try {
      return await input.launch(account, startTracked)
    } catch (error) {
      await stop()
      throw error
    }
  }

  function stop() {
    if (currentServer) stopping = currentServer.stop()
    currentServer = undefined
    return stopping
  }

  /**
   * Stops the server before a change of the account. Until `startAccountServer` has finished, pages that ask for the
   * connection have to wait.
   */
  async function stopForSwitch() {
    await firstServer
    await stop()
    connection = pendingConnection()
  }

  async function startAccountServer(account: Account) {
    if (currentServer) throw new Error("Previous account service has not stopped")
    try {
      const server = await launch(account)
      const isHealthy = await resolvesWithin(HEALTH_TIMEOUT_MS, server.waitUntilHealthy())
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
    /** Stops the server for good, even if it is still starting. */
    close() {
      isClosed = true
      return stop()
    }
  }
}

function pendingConnection() {
  const pending = Promise.withResolvers<SidecarConnection>()
  // The failure is reported where the server is started. A page may ask for the connection much later.
  pending.promise.catch(() => undefined)
  return pending
}

async function reportHealth({ waitUntilHealthy }: Launched) {
  const isHealthy = await resolvesWithin(HEALTH_TIMEOUT_MS, waitUntilHealthy())
  if (!isHealthy) write("main", "sidecar health check failed", `no answer in ${HEALTH_TIMEOUT_MS} ms`, "error")
  write("main", "loading task finished")
}
