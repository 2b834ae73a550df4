// Collects the events of one answer. All protocols emit through this class, which guarantees the order: a block starts
// before its deltas, and ends before the answer finishes.

import { isContextOverflow } from "#server/llm/context-overflow.ts"
import { isPermanentError } from "#server/llm/error.ts"
import type { FinishReason, LLMEvent, Usage } from "#server/llm/event.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"

type Metadata = ProviderMetadata | undefined

interface FinishFields {
  readonly reason: FinishReason
  readonly usage?: Usage | undefined
  readonly providerMetadata?: Metadata
}

/** A failure that the provider reports within the stream. */
interface ProviderFailure {
  readonly message?: unknown
  /** The provider's error codes and types, joined in any order. */
  readonly code?: string
  /** Set when the code doesn't tell whether to retry. */
  readonly retryable?: boolean
}

export type ToolCall = Omit<Extract<LLMEvent, { readonly type: "tool-call" }>, "type">

export class StreamLifecycle {
  /** True once the answer has finished or failed. Later events are ignored. */
  isOver = false
  #events: LLMEvent[] = []
  /** The open blocks, with their latest metadata. It is added to the end event. */
  readonly #texts = new Map<string, Metadata>()
  readonly #reasonings = new Map<string, Metadata>()
  #hasText = false
  #hasCalls = false
  readonly #mask: (text: string) => string

  /** `mask` removes secrets from the provider's error messages. */
  constructor(mask = (text: string) => text) {
    this.#mask = mask
  }

  /** Returns the events since the last call. */
  takeEvents(): readonly LLMEvent[] {
    const events = this.#events
    this.#events = []
    return events
  }

  emit(event: LLMEvent) {
    this.#events.push(event)
  }

  textDelta(id: string, text: string, metadata?: Metadata) {
    if (!this.#texts.has(id)) {
      this.#texts.set(id, undefined)
      this.emit({ type: "text-start", id })
    }
    if (metadata !== undefined) this.#texts.set(id, metadata)
    if (text === "") return
    this.#hasText = true
    this.emit({ type: "text-delta", id, text })
  }

  /** Does nothing if the block is not open. */
  textEnd(id: string, metadata: Metadata = this.#texts.get(id)) {
    if (this.#texts.delete(id)) this.emit({ type: "text-end", id, ...metadataField(metadata) })
  }

  /** Emits the start event even if no text follows: some reasoning is only metadata to send back. */
  reasoningStart(id: string, metadata?: Metadata) {
    if (this.#reasonings.has(id)) return
    this.#reasonings.set(id, metadata)
    this.emit({ type: "reasoning-start", id })
  }

  reasoningDelta(id: string, text: string, metadata?: Metadata) {
    this.reasoningStart(id)
    if (metadata !== undefined) this.#reasonings.set(id, metadata)
    if (text !== "") this.emit({ type: "reasoning-delta", id, text })
  }

  /** Does nothing if the block is not open. */
  reasoningEnd(id: string, metadata: Metadata = this.#reasonings.get(id)) {
    if (this.#reasonings.delete(id)) this.emit({ type: "reasoning-end", id, ...metadataField(metadata) })
  }

  toolCall(call: ToolCall) {
    this.#hasCalls ||= call.providerExecuted !== true
    this.emit({ type: "tool-call", ...call })
  }

  closeOpenBlocks() {
    for (const id of this.#reasonings.keys()) this.reasoningEnd(id)
    for (const id of this.#texts.keys()) this.textEnd(id)
  }

  finish({ reason, usage, providerMetadata }: FinishFields) {
    if (reason === "error") return this.providerError({ message: "The provider ended the answer in an error" })
    this.closeOpenBlocks()
    const finished = {
      reason: correctFinishReason(reason, { hasText: this.#hasText, hasCalls: this.#hasCalls }),
      ...(usage !== undefined && { usage }),
      ...metadataField(providerMetadata)
    }
    this.emit({ type: "step-finish", index: 0, ...finished })
    this.emit({ type: "finish", ...finished })
    this.isOver = true
  }

  providerError({ message, code = "", retryable = !isPermanentError(code) }: ProviderFailure) {
    const text = typeof message === "string" && message !== "" ? message : "The provider reported an error"
    const isOverflow = code.includes("context_length_exceeded") || isContextOverflow(text)
    this.emit({
      type: "provider-error",
      message: this.#mask(text),
      retryable: retryable && !isOverflow,
      ...(isOverflow && { classification: "context-overflow" })
    })
    this.isOver = true
  }
}

const metadataField = (providerMetadata: Metadata) => providerMetadata !== undefined && { providerMetadata }

/** Corrects the finish reason by the content: providers may say "stop" or something unknown after tool calls. */
export function correctFinishReason(
  reason: FinishReason,
  { hasText, hasCalls }: { readonly hasText: boolean; readonly hasCalls: boolean }
): FinishReason {
  if (reason !== "stop" && reason !== "unknown") return reason
  if (hasCalls) return "tool-calls"
  return hasText ? "stop" : reason
}
