// The entry point of the thread that runs a script. It prepares itself, runs one script and ends.

import { parentPort, workerData } from "node:worker_threads"
import { copyIn, copyOut } from "#server/codemode/boundary.ts"
import { Interpreter } from "#server/codemode/interpreter/interpreter.ts"
import { normalizeError } from "#server/codemode/normalize.ts"
import { truncateValue } from "#server/codemode/output.ts"
import { parseProgram } from "#server/codemode/parse.ts"
import type { ScriptEnd, StartMessage } from "#server/codemode/worker/message.ts"
import { connectToServer, Mailbox } from "#server/codemode/worker/server-connection.ts"

const mailbox = new Mailbox(parentPort!, workerData)
// The first call is slow, so it happens before the script arrives.
parseProgram("0")
mailbox.send({ type: "ready" })
mailbox.send({ type: "end", end: run(mailbox.waitFor<StartMessage>()) })

function run(start: StartMessage): ScriptEnd {
  try {
    const program = parseProgram(start.code)
    const value = new Interpreter(connectToServer(mailbox, start)).run(program)
    const result = copyOut(copyIn(value, "Execution result"), true)
    return { ok: true, output: truncateValue(result, start.maxOutputBytes) }
  } catch (failure) {
    return { ok: false, error: normalizeError(failure) }
  }
}
