// Stored conversations, read back: single messages, pages, and the part that a model still has to know.

import { Context, Effect } from "effect"
import { type StoredMessage } from "#common/message.ts"
import { type NotFoundError } from "#server/runtime/not-found-error.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface MessagePage {
  /** Oldest first. */
  readonly items: ReadonlyArray<StoredMessage>
  readonly more: boolean
  /** Names the oldest message of the page; present while there is more. */
  readonly cursor?: string
}

export class MessageV2 extends Context.Service<
  MessageV2,
  {
    /** `before` is the cursor of the page read last; a malformed one gives a defect, so check it with `decodeCursor`. */
    readonly page: (input: {
      readonly sessionID: string
      readonly limit: number
      readonly before?: string
    }) => Effect.Effect<MessagePage, NotFoundError>
    readonly get: (input: {
      readonly sessionID: string
      readonly messageID: string
    }) => Effect.Effect<StoredMessage, NotFoundError>
    /** The conversation since its last completed compaction, oldest first. */
    readonly filterCompacted: (sessionID: string) => Effect.Effect<ReadonlyArray<StoredMessage>>
  }
>()("@kestrune/MessageV2") {
  static readonly node = LayerNode.unbound(MessageV2)
}
