// Runs first in a utility process. It is JavaScript, so that the process doesn't have to load the type stripper for it.

import { EventEmitter } from "node:events"

const parentPort = Object.assign(new EventEmitter(), {
  postMessage: (message) => void (process.connected && process.send(message))
})

// Node keeps messages until there is a listener, as Electron does.
parentPort.on("newListener", function relay(name) {
  if (name !== "message") return
  parentPort.off("newListener", relay)
  process.on("message", (data) => parentPort.emit("message", { data, ports: [] }))
})
process.on("disconnect", () => {
  // `process.exit()` alone can hang, and nobody is left to kill this process.
  process.on("exit", () => process.kill(process.pid, "SIGKILL"))
  process.exit()
})

Object.assign(process, { type: "utility", parentPort })
