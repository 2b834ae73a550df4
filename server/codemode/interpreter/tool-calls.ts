// The tool calls of a run, and their promises.

import type { Node } from "acorn"
import { copyIn, copyOut } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import type { ServerConnection } from "#server/codemode/interpreter/server-connection.ts"
import { checkTextLength, maxArgumentLength } from "#server/codemode/interpreter/size.ts"
import { type Outcome, SandboxPromise, type Value } from "#server/codemode/interpreter/value.ts"
import { normalizeError } from "#server/codemode/normalize.ts"

const interruptedMessage = "This tool call was interrupted because another value settled a Promise.race first."

/** A script with more unfinished calls waits here, so that it can't exhaust the server's memory. */
const MAX_UNFINISHED = 32
const MAX_NAME_LENGTH = 1000

export class ToolCalls {
  readonly #server: ServerConnection
  readonly #running = new Map<number, SandboxPromise>()
  /** Promises that the script hasn't awaited yet, in the order of their calls. */
  readonly #pending = new Set<SandboxPromise>()

  constructor(server: ServerConnection) {
    this.#server = server
  }

  /** Never throws. If the call is invalid, its promise is rejected. */
  start(path: readonly string[], args: readonly Value[]) {
    const promise = this.#begin(path, args)
    this.#pending.add(promise)
    return promise
  }

  #begin(path: readonly string[], args: readonly Value[]) {
    while (this.#running.size >= MAX_UNFINISHED) this.#receive(true)
    try {
      const name = path.join(".")
      checkTextLength(name.length, "The name of a tool", undefined, MAX_NAME_LENGTH)
      // Copied at once, because the script may change the arguments before the call is sent.
      const copies = copyOut(copyIn([...args], `Arguments for tool '${name}'`, maxArgumentLength), false)
      const promise = new SandboxPromise({ call: this.#server.startCall(path, copies as unknown[]) })
      this.#running.set(promise.call!, promise)
      return promise
    } catch (error) {
      return new SandboxPromise({ outcome: { status: "rejected", error } })
    }
  }

  /** Waits for the promise's outcome. */
  waitForOutcome(promise: SandboxPromise): Outcome {
    this.#pending.delete(promise)
    while (!promise.outcome) this.#receive(true)
    return promise.outcome
  }

  waitForValue(promise: SandboxPromise, node: Node): Value {
    const outcome = this.waitForOutcome(promise)
    if (outcome.status === "fulfilled") return outcome.value
    throw outcome.status === "rejected" ? outcome.error : new InterpreterRuntimeError(interruptedMessage, node)
  }

  /**
   * Returns the first promise that settles. If some have already settled, returns the first of these in the given
   * order.
   */
  waitForFirst(promises: readonly SandboxPromise[]) {
    while (this.#receive(false));
    for (;;) {
      const ended = promises.find(({ outcome }) => outcome)
      if (ended) return ended
      this.#receive(true)
    }
  }

  /** A call that has already ended keeps its outcome. */
  cancel(promise: SandboxPromise) {
    if (promise.call === undefined) return
    if (!promise.outcome) this.#server.cancelCall(promise.call)
    this.waitForOutcome(promise)
  }

  /** Called at the end of a run. Waits for all calls that were not awaited, and throws the first unhandled error. */
  drain() {
    for (const promise of this.#pending) {
      const outcome = this.waitForOutcome(promise)
      if (outcome.status !== "rejected" || promise.isHandled) continue
      const { kind, message } = normalizeError(outcome.error)
      throw new InterpreterRuntimeError(
        `Unhandled rejection from an un-awaited tool call: ${message}`,
        undefined,
        kind,
        ["Await tool calls - `const result = await tools.ns.tool(...)` - so failures can be caught and handled."]
      )
    }
  }

  #receive(wait: boolean) {
    const ended = this.#server.nextEndedCall(wait)
    if (!ended) return false
    const promise = this.#running.get(ended.call)
    this.#running.delete(ended.call)
    if (promise) promise.outcome = ended.outcome
    return true
  }
}
