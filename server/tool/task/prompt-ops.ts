// The functions of the turn loop that the task tool needs. The loop passes them in with every call.

import type { Effect } from "effect"
import type { RequestPart, StoredMessage, UserMessage } from "#common/records/message.ts"
import type { PromptRequest } from "#common/records/prompt.ts"

/** A "foreign" part was named by a model, a server or a program's output, not by the user, and gets no extra rights. */
export type PromptPart = RequestPart & { readonly origin?: "foreign" }

export interface PromptInput extends PromptRequest, Pick<UserMessage, "agentLimit"> {
  readonly sessionID: string
  readonly parts: readonly PromptPart[]
}

/** The result of a background task, for the session that started it. */
export interface Report {
  readonly sessionID: string
  /** The message that contains the call of the task tool. */
  readonly messageID: string
  readonly text: string
}

export interface PromptOps {
  readonly prompt: (input: PromptInput) => Effect.Effect<StoredMessage, Error>
  /** Returns the text and a part for each file and agent named with "@". Those not named in `trusted` are foreign. */
  readonly resolvePromptParts: (text: string, trusted?: readonly string[]) => Effect.Effect<readonly PromptPart[]>
  /** Continues the session with the report, using the agent and model of the last prompt. */
  readonly report: (report: Report) => Effect.Effect<void, Error>
  readonly cancel: (sessionID: string) => Effect.Effect<void>
}
