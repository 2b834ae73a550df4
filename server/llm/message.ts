// The messages of a conversation, independent of the provider's protocol.

import type { JsonRecord } from "#common/json.ts"
import type { ProviderMetadata, ToolResultValue } from "#server/llm/tool-output.ts"

/** Asks the provider to cache the conversation up to and including this part. */
export interface CacheHint {
  readonly type: "ephemeral" | "persistent"
  readonly ttlSeconds?: number
}

interface PartFields {
  /** Data that the provider attached to this part, and expects back with it. */
  readonly providerMetadata?: ProviderMetadata
  readonly cache?: CacheHint
}

export interface TextPart extends PartFields {
  readonly type: "text"
  readonly text: string
}
export interface MediaPart extends PartFields {
  readonly type: "media"
  readonly mediaType: string
  /** Bytes, base64 text, or a "data:" URL. */
  readonly data: string | Uint8Array
  readonly filename?: string
}
export interface ReasoningPart extends PartFields {
  readonly type: "reasoning"
  readonly text: string
  /** The reasoning's signature, unless it is in the metadata. */
  readonly encrypted?: string
}
export interface ToolCallPart extends PartFields {
  readonly type: "tool-call"
  readonly id: string
  readonly name: string
  readonly input: unknown
  /** True if the provider itself ran the tool, within its answer. */
  readonly providerExecuted?: boolean
}
export interface ToolResultPart extends PartFields {
  readonly type: "tool-result"
  readonly id: string
  readonly name: string
  readonly result: ToolResultValue
  readonly providerExecuted?: boolean
}
export type ContentPart = TextPart | MediaPart | ReasoningPart | ToolCallPart | ToolResultPart
export type SystemPart = TextPart

/** Data for the caller only. It is never sent. */
interface MessageFields {
  readonly id?: string
  readonly metadata?: JsonRecord
  readonly native?: { readonly providerOptions: JsonRecord }
}

/** An update from the system in the middle of a conversation. */
export interface SystemMessage extends MessageFields {
  readonly role: "system"
  readonly content: readonly TextPart[]
}
export interface UserMessage extends MessageFields {
  readonly role: "user"
  readonly content: readonly (TextPart | MediaPart)[]
}
export interface AssistantMessage extends MessageFields {
  readonly role: "assistant"
  /** Tool results here come from tools that the provider ran itself. */
  readonly content: readonly (TextPart | ReasoningPart | ToolCallPart | ToolResultPart)[]
}
/** The results of the tool calls in the preceding assistant message. */
interface ToolMessage extends MessageFields {
  readonly role: "tool"
  readonly content: readonly ToolResultPart[]
}
export type Message = SystemMessage | UserMessage | AssistantMessage | ToolMessage

/** Not checked here: content that the role doesn't allow is refused when the request is compiled. */
export interface MessageInput extends MessageFields {
  readonly role: Message["role"]
  readonly content: string | readonly ContentPart[]
}

const textPart = (text: string): TextPart => ({ type: "text", text })

export const Message = {
  make: ({ content, ...message }: MessageInput) =>
    ({ ...message, content: typeof content === "string" ? [textPart(content)] : content }) as Message,
  user: (text: string): Message => ({ role: "user", content: [textPart(text)] }),
  system: (text: string): Message => ({ role: "system", content: [textPart(text)] }),
  tool: (result: ToolResultPart): Message => ({ role: "tool", content: [result] })
}

export const SystemPart = {
  make: textPart,
  content: (system: string | readonly SystemPart[] = []) => (typeof system === "string" ? [textPart(system)] : system)
}

type CallFields = Omit<ToolCallPart, "type" | "input" | "cache">

const callFields = ({ id, name, providerExecuted, providerMetadata }: CallFields): CallFields => ({
  id,
  name,
  ...(providerExecuted !== undefined && { providerExecuted }),
  ...(providerMetadata !== undefined && { providerMetadata })
})

export const ToolCallPart = {
  make: (call: CallFields & { readonly input: unknown }): ToolCallPart => {
    return { type: "tool-call", ...callFields(call), input: call.input }
  }
}

type ResultInput =
  | { readonly result: ToolResultValue; readonly resultType?: undefined }
  | { readonly result: string; readonly resultType: "text" }
  | { readonly result: unknown; readonly resultType: "json" | "error" }

export const ToolResultPart = {
  make({ result: value, resultType: type, ...call }: CallFields & ResultInput): ToolResultPart {
    const result = (type === undefined ? value : { type, value }) as ToolResultValue
    return { type: "tool-result", ...callFields(call), result }
  }
}
