// The entry point of the local services, which run in a utility process. Their output goes to the app's log.

import { endProcess } from "#common/node/end-process.ts"
import { listen } from "#desktop/local/http/server.ts"
import { listenForEditors } from "#desktop/local/latex/shared-text/server.ts"
import type { Command, Report, Settings } from "#desktop/local/process/message.ts"
import { localRoutes } from "#desktop/local/routes.ts"
import { openServices } from "#desktop/local/services.ts"

const parent = process.parentPort
const send = (report: Report) => parent.postMessage(report)
let running: ReturnType<typeof start> | undefined

parent.on("message", ({ data }: { data: Command }) => void handleCommand(data).catch(fail))
// Ctrl+C in a terminal sends SIGINT to this process too. It must go on until the main process, which still needs it,
// stops it.
process.on("SIGINT", () => undefined)

async function handleCommand(command: Command) {
  switch (command.type) {
    case "start":
      await (running = start(command))
      return send({ type: "ready", pid: process.pid })
    case "sign-in":
      return running && send({ type: "session", session: (await running).signIn() })
    case "stop":
      await (await running)?.stop()
      return endProcess(0)
  }
}

async function start({ directory, ports, isRestart }: Settings & { isRestart: boolean }) {
  const services = openServices(directory, undefined, isRestart, (recovery) => send({ type: "recovered", recovery }))
  const authenticate = services.tokens.userOf
  const listeners = await Promise.all([
    listen({ port: ports.http, routes: localRoutes(services), authenticate }),
    listenForEditors({ port: ports.collaboration, texts: services.latex.texts, authenticate })
  ])
  return {
    signIn: services.tokens.issue,
    async stop() {
      await Promise.all(listeners.map((listener) => listener.close()))
      await services.close()
    }
  }
}

/** Ends this process. The main process then starts a new one. */
function fail(error: unknown) {
  console.error(error)
  endProcess(1)
}
