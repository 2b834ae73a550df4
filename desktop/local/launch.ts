// Starts the local services from the main process.

import { join } from "node:path"
import { app, utilityProcess } from "electron"
import { searchPathOnlyEnvironment } from "#common/node/search-path.ts"
import type { Recovery } from "#common/node/sqlite-recovery.ts"
import { LOCAL_BACKEND, PRODUCT_VARIABLES } from "#common/product.ts"
import type { Ports } from "#desktop/local/process/message.ts"
import { choosePorts } from "#desktop/local/process/ports.ts"
import { type Log, supervise } from "#desktop/local/process/supervisor.ts"

/** Resolves once the environment variables have the services' addresses. Their process starts in the background. */
export async function startLocalServices(input: {
  entryPath: string
  userDataPath: string
  onRecovered: (recovery: Recovery) => void
  log: Log
}) {
  const ports = await choosePorts()
  setServiceVariables(process.env, ports)
  return supervise({
    settings: { directory: join(input.userDataPath, "local"), ports },
    onRecovered: input.onRecovered,
    log: input.log,
    // Electron can't start a utility process before the app is ready.
    ready: app.whenReady(),
    fork: () =>
      utilityProcess.fork(input.entryPath, [], {
        env: { ...process.env, ...searchPathOnlyEnvironment },
        serviceName: "Quorvel local services",
        stdio: "pipe"
      })
  })
}

function setServiceVariables(environment: NodeJS.ProcessEnv, ports: Ports) {
  // Addresses of a cloud must be removed, or it would get the local tokens.
  for (const name of [...Object.values(PRODUCT_VARIABLES), "QUORVEL_MODEL_GATEWAY_URL", "RZ_ORRINFORD_URL"])
    delete environment[name]
  Object.assign(environment, {
    RZ_BACKEND_URL: LOCAL_BACKEND,
    RZ_AUTH_URL: LOCAL_BACKEND,
    RZ_AUTH_PUBLIC_KEY: "local",
    QUORVEL_LOCAL_URL: `http://127.0.0.1:${ports.http}`,
    RZ_HOCUSPOCUS_URL: `ws://127.0.0.1:${ports.collaboration}`
  })
}
