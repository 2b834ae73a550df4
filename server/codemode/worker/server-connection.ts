// The script's connection to the server. Waiting for a message blocks the thread.

import { type MessagePort, receiveMessageOnPort } from "node:worker_threads"
import { copyIn } from "#server/codemode/boundary.ts"
import { ToolRuntimeError } from "#server/codemode/diagnostic.ts"
import type { ServerConnection } from "#server/codemode/interpreter/server-connection.ts"
import type { Outcome } from "#server/codemode/interpreter/value.ts"
import { namespaceKeys } from "#server/codemode/tool/names.ts"
import {
  type CallOutcome,
  counterIndex,
  type EndedMessage,
  type ServerMessage,
  type StartMessage,
  type ThreadMessage
} from "#server/codemode/worker/message.ts"

/**
 * Pairs the port, which carries the messages, with counters in shared memory, which can wake the
 * thread while it blocks.
 */
export class Mailbox {
  readonly #port: MessagePort
  readonly counters: Int32Array

  constructor(port: MessagePort, counters: Int32Array) {
    this.#port = port
    this.counters = counters
  }

  send(message: ThreadMessage) {
    this.#port.postMessage(message)
  }

  /**
   * Takes one queued message without waiting, or returns undefined if there is none. The type
   * parameter isn't checked at run time, so the caller must know which kind comes next.
   */
  receive<Message extends ServerMessage>(): Message | undefined {
    return receiveMessageOnPort(this.#port)?.message
  }

  waitFor<Message extends ServerMessage>(): Message {
    for (;;) {
      // The counter is read before the queue. If it is 3 here and a message arrives after the
      // empty `receive()`, it becomes 4, so `Atomics.wait` returns at once. Read afterwards, it
      // would already be 4, and the thread would sleep despite a queued message.
      const sent = Atomics.load(this.counters, counterIndex.SENT)
      const message = this.receive<Message>()
      if (message) return message
      Atomics.wait(this.counters, counterIndex.SENT, sent)
    }
  }
}

export function connectToServer(mailbox: Mailbox, { names, maxOutputBytes }: StartMessage): ServerConnection {
  let callCount = 0
  let remainingBytes = maxOutputBytes
  return {
    log: (line) => {
      Atomics.add(mailbox.counters, counterIndex.LOGGED, 1)
      // The 1 stands for a line break. With 10 bytes left, a line of 9 bytes leaves 0 and is still
      // sent, while one of 10 leaves -1. A negative rest is never reduced or raised again, so no
      // shorter line follows a dropped one.
      if (remainingBytes >= 0) remainingBytes -= Buffer.byteLength(line) + 1
      // Lines beyond the output limit are not sent, because a script may log endlessly.
      if (remainingBytes >= 0) mailbox.send({ type: "log", line })
    },
    toolKeys: (path) => [...namespaceKeys(names, path)],
    startCall: (path, args) => {
      mailbox.send({ type: "call", call: ++callCount, path, args })
      return callCount
    },
    cancelCall: (call) => mailbox.send({ type: "cancel", call }),
    nextEndedCall: (wait) => {
      const message = wait ? mailbox.waitFor<EndedMessage>() : mailbox.receive<EndedMessage>()
      return message && { call: message.call, outcome: toOutcome(message.outcome) }
    }
  }
}

function toOutcome(outcome: CallOutcome): Outcome {
  if (outcome.status === "fulfilled") return { ...outcome, value: copyIn(outcome.value, "Result") }
  if (outcome.status === "cancelled") return outcome
  const { kind, message, suggestions } = outcome.error
  return { status: "rejected", error: new ToolRuntimeError(kind, message, suggestions) }
}
