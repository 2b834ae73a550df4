// Runs the agent server as a process of this app, with its own port and password.

import { randomUUID } from "node:crypto"
import { findFreePort } from "#desktop/shell/free-port.ts"
import { write } from "#desktop/shell/log/log.ts"
import type { Sidecar } from "#desktop/shell/sidecar/child.ts"
import { USERNAME } from "#desktop/shell/sidecar/message.ts"
import type { Launch } from "#desktop/shell/sidecar/supervisor.ts"
import type { Account } from "#desktop/shell/storage/account/layout.ts"

export type Spawn = (address: { hostname: string; port: number; password: string }, account: Account) => Sidecar

const HOSTNAME = "127.0.0.1"
const PORT_ATTEMPTS = 5

export function createLaunch(spawn: Spawn, onCrash: (code: number) => void): Launch {
  /** The last port, which the servers of later accounts use again. */
  let lastPort: number | undefined

  return async (account, startTracked) => {
    const fixedPort = configuredPort()
    for (let attempt = 1; ; attempt++) {
      const port = fixedPort ?? (attempt === 1 && lastPort ? lastPort : await findFreePort())
      const url = `http://${HOSTNAME}:${port}`
      const password = randomUUID()
      const sidecar = startTracked(() => {
        write("main", "spawning sidecar", { url })
        return spawn({ hostname: HOSTNAME, port, password }, account)
      })
      try {
        await sidecar.ready
        void sidecar.exited.then((code) => sidecar.isStopping() || onCrash(code))
        lastPort = port
        return { connection: { url, username: USERNAME, password }, waitUntilHealthy: sidecar.waitUntilHealthy }
      } catch (error) {
        await sidecar.stop()
        // Another program may take the free port before the child process has bound it.
        if (fixedPort !== undefined || attempt === PORT_ATTEMPTS || !isPortTaken(error)) throw error
      }
    }
  }
}

function configuredPort() {
  const port = Number.parseInt(process.env["KESTRUNE_PORT"] ?? "", 10)
  // Port 0 stands for any free port.
  return port || undefined
}

const isPortTaken = (error: unknown) => error instanceof Error && "code" in error && error.code === "EADDRINUSE"
