// The entry point of a script's process. It starts the thread, and forwards messages between the thread and the server.

import { normalizeError } from "#server/codemode/normalize.ts"
import {
  type HostMessage,
  memoryExceeded,
  type ServerMessage,
  type StopMessage
} from "#server/codemode/worker/message.ts"
import { Thread } from "#server/codemode/worker/thread.ts"

const thread = new Thread()
const tell = (message: HostMessage) => void process.send!(message, () => undefined)

thread.listen(
  (message) => tell(message.type === "end" ? { ...message, loggedLines: thread.loggedLines } : message),
  (reason = new Error("The script's thread has ended unexpectedly.")) => {
    const error = reason.code === "ERR_WORKER_OUT_OF_MEMORY" ? memoryExceeded : normalizeError(reason)
    tell({ type: "end", end: { ok: false, error }, loggedLines: thread.loggedLines })
  }
)
process.on("message", (message: ServerMessage | StopMessage) => {
  if (message.type === "stop") thread.end()
  else thread.send(message)
})
// This also happens if the server is killed.
process.on("disconnect", () => process.exit())
