// Loaded first in a utility process. JavaScript, so that the process need not load the type stripper for it.

import { EventEmitter } from "node:events"

const parentPort = Object.assign(new EventEmitter(), {
  postMessage: (message) => void (process.connected && process.send(message))
})

// Node holds messages back until somebody listens, as Electron does.
parentPort.on("newListener", function relay(name) {
  if (name !== "message") return
  parentPort.off("newListener", relay)
  process.on("message", (data) => parentPort.emit("message", { data, ports: [] }))
})
process.on("disconnect", () => process.exit())

Object.assign(process, { type: "utility", parentPort })
