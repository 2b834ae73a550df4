// What the task tool needs of the turn loop, which stands above it and hands this in with every call.

import { type Effect } from "effect"
import { type RequestPart, type StoredMessage } from "#common/message.ts"
import { type PromptRequest } from "#common/prompt.ts"

/** A "foreign" part was named by a model, a server or a program's output, and gets none of the user's privileges. */
export type PromptPart = RequestPart & { readonly origin?: "foreign" }

export interface PromptInput extends PromptRequest {
  readonly sessionID: string
  readonly parts: ReadonlyArray<PromptPart>
}

export interface PromptOps {
  readonly prompt: (input: PromptInput) => Effect.Effect<StoredMessage, Error>
  /** The text, and a part for each file and agent that it names with "@". Names that are not `trusted` are foreign. */
  readonly resolvePromptParts: (
    text: string,
    trusted?: ReadonlyArray<string>
  ) => Effect.Effect<ReadonlyArray<PromptPart>>
  readonly cancel: (sessionID: string) => Effect.Effect<void>
}
