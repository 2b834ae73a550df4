// A turn: from the user's message to the finished answer.

import { Context, Effect } from "effect"
import {
  type AssistantMessage,
  type ModelRef,
  type OutputFormat,
  type RequestPart,
  type StoredMessage
} from "#common/message.ts"
import { type NotFoundError } from "#server/runtime/not-found-error.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface PromptInput {
  readonly sessionID: string
  /** The identifier that the client chose. */
  readonly messageID?: string
  readonly model?: ModelRef
  readonly agent?: string
  readonly variant?: string
  readonly tools?: Readonly<Record<string, boolean>>
  readonly system?: string
  readonly format?: OutputFormat
  /** Only stores the message. */
  readonly noReply?: boolean
  readonly parts: ReadonlyArray<RequestPart>
}

export class SessionPrompt extends Context.Service<
  SessionPrompt,
  {
    /** Stores the message and returns the answer to it; with `noReply` the message itself. */
    readonly prompt: (input: PromptInput) => Effect.Effect<StoredMessage, unknown>
    readonly cancel: (sessionID: string) => Effect.Effect<void>
    /** Replaces the conversation so far by a summary. */
    readonly summarize: (input: {
      readonly sessionID: string
      readonly model: ModelRef
    }) => Effect.Effect<StoredMessage<AssistantMessage>, NotFoundError>
  }
>()("@kestrune/SessionPrompt") {
  static readonly node = LayerNode.unbound(SessionPrompt)
}
