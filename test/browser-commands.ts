// What tests in the browser can ask for. It runs in a process of its own: Vitest's is so large that it would stand still
// for a tenth of a second whenever a server starts, and all browsers wait for their modules meanwhile.

import { type ChildProcess, fork } from "node:child_process"
import { join } from "node:path"
import type { Answer, BackendCommand, Question } from "#test/backends.ts"

const waiting = new Map<number, PromiseWithResolvers<unknown>>()
let program: ChildProcess | undefined
let count = 0

const ask =
  (command: BackendCommand) =>
  (_context: unknown, ...input: unknown[]) => {
    const id = count++
    const answer = Promise.withResolvers<unknown>()
    waiting.set(id, answer)
    const question: Question = { id, command, input }
    ;(program ??= start()).send(question)
    return answer.promise
  }

function start() {
  const started = fork(join(import.meta.dirname, "backends.ts"), { serialization: "advanced" })
  started.on("message", ({ id, value, error }: Answer) => {
    const { resolve, reject } = waiting.get(id)!
    waiting.delete(id)
    if (error) reject(error)
    else resolve(value)
  })
  started.once("exit", (code, signal) => {
    program = undefined
    for (const { reject } of waiting.values()) reject(new Error(`The process of the servers ended: ${signal ?? code}`))
    waiting.clear()
  })
  // Vitest ends without waiting for it, and it ends with Vitest.
  started.unref()
  started.channel!.unref()
  return started
}

export const commands = {
  startBackend: ask("startBackend"),
  startLatexBackend: ask("startLatexBackend"),
  callBackend: ask("callBackend"),
  stopBackend: ask("stopBackend")
}
