// Collects tool calls whose arguments arrive in pieces. The key identifies a call within the answer: an index or an
// item id.

import { isRecord, parseJson } from "#common/json.ts"
import { eventError } from "#server/llm/error.ts"
import type { StreamLifecycle, ToolCall } from "#server/llm/protocol/stream-lifecycle.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"

type Key = string | number
type NewCall = Omit<ToolCall, "input">
/** For a known call, `id` and `name` may be repeated or missing. */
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

  /** Does nothing if the call has already started. */
  start(key: Key, call: NewCall, givenID: string | undefined = call.id) {
    if (this.#pending.has(key)) return
    this.#pending.set(key, { call, givenID, input: "" })
    this.#ids.add(call.id)
    this.#answer.emit({ type: "tool-input-start", ...call })
  }

  /** For protocols in which a call's first piece also starts it. */
  appendOrStart(key: Key, { id, name, text, ...providerFields }: FirstPiece, missingMessage: string) {
    const known = this.#pending.get(key)
    // Some servers send the same index for all calls; a new id with a name starts another call.
    const isNewCall = known !== undefined && id !== undefined && id !== known.givenID && name !== undefined
    if (isNewCall) this.finish(key)
    if (known === undefined || isNewCall) {
      if (name === undefined) throw eventError(this.#protocol, missingMessage)
      // Some servers send the same id for all calls, or an empty one.
      const isUniqueID = id !== undefined && id !== "" && !this.#ids.has(id)
      this.start(key, { id: isUniqueID ? id : `call_${crypto.randomUUID()}`, name, ...providerFields }, id)
    }
    this.appendExisting(key, text, missingMessage)
  }

  appendExisting(key: Key, text: string, missingMessage: string) {
    const pending = this.#pending.get(key)
    if (pending === undefined) throw eventError(this.#protocol, missingMessage)
    if (text === "") return
    pending.input += text
    const { id, name } = pending.call
    this.#answer.emit({ type: "tool-input-delta", id, name, text })
  }

  /** For protocols that repeat the whole input at the end. */
  finishWithInput(key: Key, input: string | undefined) {
    const pending = this.#pending.get(key)
    if (pending !== undefined && input !== undefined) pending.input = input
    this.finish(key)
  }

  /** Does nothing if there is no open call with this key. */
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

/** Returns the text itself if it isn't valid JSON, so that the model can be told about its mistake. */
export function argumentsOf(input: string): unknown {
  if (input.trim() === "") return {}
  try {
    // Some gateways start every call with an empty object, and then send the real one.
    const value: unknown = JSON.parse(input.replace(/^\{\}(?=\{)/, ""))
    // Small models encode them twice.
    const inner = typeof value === "string" ? parseJson(value) : undefined
    return isRecord(inner) ? inner : value
  } catch {
    return input
  }
}
