// The program of the agent server's utility process.

import { createRequire } from "node:module"
import { endProcess } from "#common/node/end-process.ts"
import { setProxyVariables, useEnvProxy } from "#common/node/env-proxy.ts"
import type { DatabaseDamage } from "#common/node/sqlite-recovery.ts"
import { trustSystemCertificates } from "#desktop/shell/sidecar/certificates.ts"
import {
  parseCommand,
  serializeError,
  type SidecarReport,
  type StartCommand,
  USERNAME
} from "#desktop/shell/sidecar/message.ts"

interface Listener {
  stop: () => Promise<void>
}

const parent = process.parentPort
if (!parent) throw new Error("Sidecar parent port unavailable")

// Child processes of plugins would inherit Electron's switches, and Node refuses to start with them.
process.execArgv = []

let listener: Listener | undefined
let isStopping = false

parent.on("message", ({ data }) => {
  const command = parseCommand(data)
  if (!command || isStopping) return
  if (command.type === "stop") return void stop()
  if (command.type === "proxy") {
    setProxyVariables(command.address)
    return useEnvProxy(console.warn)
  }
  start(command).catch((error: unknown) => isStopping || end({ type: "error", error: serializeError(error) }, 1))
})

// Ctrl+C in a terminal also reaches this process. It is ignored, because the main process stops the server when the
// pages no longer need it.
process.on("SIGINT", () => undefined)
process.on("SIGTERM", () => isStopping || void stop())

async function start({ hostname, port, password, pageOrigin, userDataPath, environment }: StartCommand) {
  Object.assign(process.env, { ...environment, KESTRUNE_SERVER_USERNAME: USERNAME, KESTRUNE_SERVER_PASSWORD: password })
  process.env["XDG_STATE_HOME"] ??= userDataPath
  trustSystemCertificates()
  useEnvProxy(console.warn)

  const server: { listen: (options: object) => Promise<Listener> } = createRequire(import.meta.url)("../server.js")
  const onDamage = (damage: DatabaseDamage) => parent.postMessage({ type: "damaged", damage } satisfies SidecarReport)
  listener = await server.listen({ port, hostname, username: USERNAME, password, cors: [pageOrigin], onDamage })
  // The server has already read them. If they stayed in the environment, code in a project could use them to approve
  // its own permission requests.
  delete process.env["KESTRUNE_SERVER_USERNAME"]
  delete process.env["KESTRUNE_SERVER_PASSWORD"]
  if (!isStopping) parent.postMessage({ type: "ready" } satisfies SidecarReport)
}

async function stop() {
  isStopping = true
  await listener?.stop().catch((error: unknown) => console.warn("failed to stop the server", error))
  end({ type: "stopped" }, 0)
}

function end(report: SidecarReport, exitCode: number) {
  parent.postMessage(report)
  endProcess(exitCode)
}
