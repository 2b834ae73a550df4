// Speaks the DevTools protocol over the browser's pipe. There is one channel for the browser, and one for each attached
// page.

import { EventEmitter } from "node:events"
import type { Readable, Writable } from "node:stream"
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts"
import { DestroyedError } from "#desktop/host/failure.ts"

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events & { message: [method: string, params: unknown]; ended: [] }
type Message = { id?: number; method?: string; params?: unknown; result?: unknown; error?: { message: string } }
type Call = PromiseWithResolvers<unknown> & { method: string }

export class Channel extends EventEmitter<Events> {
  readonly #write: (message: object) => void
  readonly #calls = new Map<number, Call>()
  #count = 0
  #end: DestroyedError | undefined

  constructor(write: (message: object) => void) {
    super()
    this.setMaxListeners(0)
    this.#write = write
  }

  send<Method extends keyof Commands>(method: Method, ...[params]: Commands[Method]["paramsType"]) {
    return this.sendAny(method, params) as Promise<Commands[Method]["returnType"]>
  }

  sendAny(method: string, params: unknown): Promise<unknown> {
    if (this.#end) return Promise.reject(this.#end)
    const call = { method, ...Promise.withResolvers() }
    this.#calls.set(++this.#count, call)
    this.#write({ id: this.#count, method, params })
    return call.promise
  }

  /** Returns the value of a script. The protocol doesn't know its type, so the caller has to specify it. */
  async evaluate<Value = unknown>(expression: string, options: { contextId?: number; userGesture?: boolean } = {}) {
    const parameters = { expression, awaitPromise: true, returnByValue: true, ...options }
    const { result, exceptionDetails: thrown } = await this.send("Runtime.evaluate", parameters)
    if (thrown) throw new Error(thrown.exception?.description ?? thrown.text)
    const value: Value = result.value
    return value
  }

  receive({ id, method = "", params, result, error }: Message) {
    if (id === undefined) {
      this.emit("message", method, params)
      EventEmitter.prototype.emit.call(this, method, params)
      return
    }
    const call = this.#calls.get(id)
    this.#calls.delete(id)
    if (!error) return call?.resolve(result)
    const Failure = destroyedMessages.test(error.message) ? DestroyedError : Error
    call?.reject(new Failure(`${call.method}: ${error.message}`))
  }

  end(reason = new DestroyedError()) {
    if (this.#end) return
    this.#end = reason
    for (const call of this.#calls.values()) call.reject(reason)
    this.#calls.clear()
    this.emit("ended")
  }
}

/** The errors by which the browser reports that a document, request or window has ended before a command reached it. */
const destroyedMessages =
  /navigated or closed|Target crashed|given id|Cannot find (default execution )?context|context was destroyed|Invalid InterceptionId|window not found|No dialog is showing/i

export class Pipe {
  readonly root: Channel
  readonly #input: Writable
  readonly #attached = new Map<string, Channel>()

  constructor(input: Writable, output: Readable) {
    this.#input = input
    this.root = new Channel((message) => this.#write(message))
    this.root.on("Target.detachedFromTarget", ({ sessionId }) => {
      this.#attached.get(sessionId)?.end()
      this.#attached.delete(sessionId)
    })
    this.root.on("ended", () => this.#attached.forEach((channel) => channel.end()))

    let pieces: Buffer[] = []
    output.on("data", (chunk: Buffer) => {
      let start = 0
      for (let end; (end = chunk.indexOf(0, start)) >= 0; start = end + 1) {
        const text = Buffer.concat([...pieces, chunk.subarray(start, end)]).toString()
        pieces = []
        // Each message gets its own task, so that code awaiting an answer runs before the next event is emitted.
        setImmediate(() => this.#receive(text))
      }
      pieces.push(chunk.subarray(start))
    })
  }

  async attach(targetId: string): Promise<Channel> {
    const { sessionId } = await this.root.send("Target.attachToTarget", { targetId, flatten: true })
    const channel = new Channel((message) => this.#write({ ...message, sessionId }))
    this.#attached.set(sessionId, channel)
    return channel
  }

  async detach(channel: Channel) {
    for (const [sessionId, attached] of this.#attached)
      if (attached === channel) await this.root.send("Target.detachFromTarget", { sessionId })
  }

  #write(message: object) {
    this.#input.write(`${JSON.stringify(message)}\0`)
  }

  #receive(text: string) {
    const message: Message & { sessionId?: string } = JSON.parse(text)
    const channel = message.sessionId ? this.#attached.get(message.sessionId) : this.root
    channel?.receive(message)
  }
}
