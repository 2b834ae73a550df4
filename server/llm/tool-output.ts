// The result of a tool call, as the model is told.

import { isRecord, type JsonRecord } from "#common/json.ts"

/** By provider family ("anthropic", "openai", "google", "bedrock"): what that provider wants to see again. */
export type ProviderMetadata = Readonly<Record<string, JsonRecord>>

export type ToolContent =
  | { readonly type: "text"; readonly text: string }
  | { readonly type: "file"; readonly uri: string; readonly mime: string; readonly name?: string }

export type ToolResultValue =
  | { readonly type: "json"; readonly value: unknown }
  | { readonly type: "text"; readonly value: string }
  | { readonly type: "content"; readonly value: readonly ToolContent[] }
  | { readonly type: "error"; readonly value: unknown }

/** What a tool of ours has given: data for programs, and what the model is shown. */
export interface ToolOutput {
  readonly structured: JsonRecord
  readonly content: readonly ToolContent[]
}

export const ToolOutput = {
  /** The result of a tool's `value`. A text shows itself, unless the tool says what the model is to see. */
  from(value: unknown, shown: { readonly data?: unknown; readonly content?: readonly ToolContent[] } = {}): ToolOutput {
    const { data = value, content = typeof value === "string" ? [{ type: "text", text: value }] : [] } = shown
    return { structured: isRecord(data) ? data : { value: data }, content }
  },

  /** The model gets the data only when there is nothing else to show. */
  toResultValue({ structured, content }: ToolOutput): ToolResultValue {
    const [first] = content
    if (first === undefined) return { type: "json", value: structured }
    const isText = content.length === 1 && first.type === "text"
    return isText ? { type: "text", value: first.text } : { type: "content", value: content }
  },

  fromResultValue({ type, value }: ToolResultValue): ToolOutput | undefined {
    if (type === "error") return undefined
    if (type === "json") return ToolOutput.from(value, { content: [] })
    return { structured: {}, content: type === "text" ? [{ type, text: value }] : value }
  }
}
