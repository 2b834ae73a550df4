// What the task tool needs of the turn loop, which stands above it and hands this in with every call.

import type { Effect } from "effect"
import type { RequestPart, StoredMessage } from "#common/message.ts"
import type { PromptRequest } from "#common/prompt.ts"

/** A "foreign" part was named by a model, a server or a program's output, and gets none of the user's privileges. */
export type PromptPart = RequestPart & { readonly origin?: "foreign" }

export interface PromptInput extends PromptRequest {
  readonly sessionID: string
  readonly parts: readonly PromptPart[]
}

/** What a task in the background has to tell the session that started it. */
export interface Report {
  readonly sessionID: string
  /** The answer that holds the task's call. */
  readonly messageID: string
  readonly text: string
}

export interface PromptOps {
  readonly prompt: (input: PromptInput) => Effect.Effect<StoredMessage, Error>
  /** The text, and a part for each file and agent that it names with "@". Names that are not `trusted` are foreign. */
  readonly resolvePromptParts: (text: string, trusted?: readonly string[]) => Effect.Effect<readonly PromptPart[]>
  /** Lets the session go on from the report, as the user has last asked it to. */
  readonly report: (report: Report) => Effect.Effect<void, Error>
  readonly cancel: (sessionID: string) => Effect.Effect<void>
}
