// A conversation as every protocol is told it.

import type { JsonRecord } from "#common/json.ts"
import type { ProviderMetadata, ToolResultValue } from "#server/llm/tool-output.ts"

/** The provider should keep everything up to here in its cache. */
export interface CacheHint {
  readonly type: "ephemeral" | "persistent"
  readonly ttlSeconds?: number
}

interface Marked {
  /** What the provider gave with this part, and wants to see again. */
  readonly providerMetadata?: ProviderMetadata
  readonly cache?: CacheHint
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
  /** Its signature, where that is not in the metadata. */
  readonly encrypted?: string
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
export type ContentPart = TextPart | MediaPart | ReasoningPart | ToolCallPart | ToolResultPart
export type SystemPart = TextPart

/** The caller's own: no protocol sends any of it. */
interface Noted {
  readonly id?: string
  readonly metadata?: JsonRecord
  readonly native?: { readonly providerOptions: JsonRecord }
}

/** News from the system in the middle of a conversation. */
export interface SystemMessage extends Noted {
  readonly role: "system"
  readonly content: readonly TextPart[]
}
export interface UserMessage extends Noted {
  readonly role: "user"
  readonly content: readonly (TextPart | MediaPart)[]
}
export interface AssistantMessage extends Noted {
  readonly role: "assistant"
  /** The results are those of tools that the provider ran. */
  readonly content: readonly (TextPart | ReasoningPart | ToolCallPart | ToolResultPart)[]
}
/** The results of the calls in the answer before it. */
interface ToolMessage extends Noted {
  readonly role: "tool"
  readonly content: readonly ToolResultPart[]
}
export type Message = SystemMessage | UserMessage | AssistantMessage | ToolMessage

/** What its role can't say is refused when the request is compiled. */
export interface MessageInput extends Noted {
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

type Called = Omit<ToolCallPart, "type" | "input" | "cache">

const called = ({ id, name, providerExecuted, providerMetadata }: Called): Called => ({
  id,
  name,
  ...(providerExecuted !== undefined && { providerExecuted }),
  ...(providerMetadata !== undefined && { providerMetadata })
})

export const ToolCallPart = {
  make: (call: Called & { readonly input: unknown }): ToolCallPart => {
    return { type: "tool-call", ...called(call), input: call.input }
  }
}

type Given =
  | { readonly result: ToolResultValue; readonly resultType?: undefined }
  | { readonly result: string; readonly resultType: "text" }
  | { readonly result: unknown; readonly resultType: "json" | "error" }

export const ToolResultPart = {
  make({ result: value, resultType: type, ...call }: Called & Given): ToolResultPart {
    const result = (type === undefined ? value : { type, value }) as ToolResultValue
    return { type: "tool-result", ...called(call), result }
  }
}
