// A conversation as every protocol is told it. What a role can't say has no type, so no protocol has to refuse it.

import { type ProviderMetadata, type ToolResultValue } from "#server/llm/tool-output.ts"

interface Marked {
  /** What the provider gave with this part, and wants to see again. */
  readonly providerMetadata?: ProviderMetadata
  /** The provider should keep everything up to here in its cache. */
  readonly cache?: true
}

export interface TextPart extends Marked {
  readonly type: "text"
  readonly text: string
}
export interface MediaPart extends Marked {
  readonly type: "media"
  readonly mediaType: string
  /** Bytes, or their base64 text, also as a "data:" URL. */
  readonly data: string | Uint8Array
  readonly filename?: string
}
export interface ReasoningPart extends Marked {
  readonly type: "reasoning"
  readonly text: string
}
export interface ToolCallPart extends Marked {
  readonly type: "tool-call"
  readonly id: string
  readonly name: string
  readonly input: unknown
  /** By the provider itself, within its answer. */
  readonly providerExecuted?: boolean
}
export interface ToolResultPart extends Marked {
  readonly type: "tool-result"
  readonly id: string
  readonly name: string
  readonly result: ToolResultValue
  readonly providerExecuted?: boolean
}

export interface UserMessage {
  readonly role: "user"
  readonly content: ReadonlyArray<TextPart | MediaPart>
}
export interface AssistantMessage {
  readonly role: "assistant"
  /** The results are those of tools that the provider ran. */
  readonly content: ReadonlyArray<TextPart | ReasoningPart | ToolCallPart | ToolResultPart>
}
/** The results of the calls in the answer before it. */
export interface ToolMessage {
  readonly role: "tool"
  readonly content: ReadonlyArray<ToolResultPart>
}
export type Message = UserMessage | AssistantMessage | ToolMessage
