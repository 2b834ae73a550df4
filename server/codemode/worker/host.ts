// The program of the process around a script's thread: it passes on what the thread and the server tell each other.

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
// Also when the server is killed.
process.on("disconnect", () => process.exit())
