// Tool calls whose arguments arrive in pieces. A key tells the calls of one answer apart: an index, or an item's id.

import { eventError } from "#server/llm/error.ts"
import type { StreamLifecycle, ToolCall } from "#server/llm/protocol/stream-lifecycle.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"

type Key = string | number
type NewCall = Omit<ToolCall, "input">
/** Any of it may have been told before. */
interface FirstPiece {
  readonly id: string | undefined
  readonly name: string | undefined
  readonly text: string
  readonly providerMetadata?: ProviderMetadata
  readonly providerExecuted?: boolean
}

export class ToolStream {
  readonly #protocol: string
  readonly #answer: StreamLifecycle
  readonly #pending = new Map<Key, { readonly call: NewCall; readonly givenID: string | undefined; input: string }>()
  readonly #ids = new Set<string>()

  constructor(protocol: string, answer: StreamLifecycle) {
    this.#protocol = protocol
    this.#answer = answer
  }

  /** Does nothing when the call is known. */
  start(key: Key, call: NewCall, givenID: string | undefined = call.id) {
    if (this.#pending.has(key)) return
    this.#pending.set(key, { call, givenID, input: "" })
    this.#ids.add(call.id)
    this.#answer.emit({ type: "tool-input-start", ...call })
  }

  /** For providers that announce a call with its first piece. */
  appendOrStart(key: Key, { id, name, text, ...marks }: FirstPiece, missing: string) {
    const known = this.#pending.get(key)
    // Some servers give all their calls the same index.
    const isOther = known !== undefined && id !== undefined && id !== known.givenID && name !== undefined
    if (isOther) this.finish(key)
    if (known === undefined || isOther) {
      if (name === undefined) throw eventError(this.#protocol, missing)
      // Others give them the same identifier, or an empty one.
      const isOwn = id !== undefined && id !== "" && !this.#ids.has(id)
      this.start(key, { id: isOwn ? id : `call_${crypto.randomUUID()}`, name, ...marks }, id)
    }
    this.appendExisting(key, text, missing)
  }

  appendExisting(key: Key, text: string, missing: string) {
    const pending = this.#pending.get(key)
    if (pending === undefined) throw eventError(this.#protocol, missing)
    if (text === "") return
    pending.input += text
    const { id, name } = pending.call
    this.#answer.emit({ type: "tool-input-delta", id, name, text })
  }

  /** For providers that repeat the whole input at the end. */
  finishWithInput(key: Key, input: string | undefined) {
    const pending = this.#pending.get(key)
    if (pending !== undefined && input !== undefined) pending.input = input
    this.finish(key)
  }

  /** Does nothing for a key without a call. */
  finish(key: Key) {
    const pending = this.#pending.get(key)
    if (pending === undefined) return
    this.#pending.delete(key)
    const { call } = pending
    this.#answer.emit({ type: "tool-input-end", id: call.id, name: call.name })
    this.#answer.toolCall({ ...call, input: argumentsOf(pending.input) })
  }

  finishAll() {
    for (const key of this.#pending.keys()) this.finish(key)
  }
}

/** A model can write arguments that are no JSON. They stay text, so that it can be told. */
export function argumentsOf(input: string): unknown {
  if (input.trim() === "") return {}
  try {
    // Some gateways begin every call with an empty object, and then send the real one.
    return JSON.parse(input.replace(/^\{\}(?=\{)/, ""))
  } catch {
    return input
  }
}
