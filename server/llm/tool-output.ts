// The result of a tool call, for the program and for the model.

import { isRecord, type JsonRecord } from "#common/json.ts"

/** Metadata that a provider expects back. Keys are provider families ("anthropic", "openai", "google", "bedrock"). */
export type ProviderMetadata = Readonly<Record<string, JsonRecord>>

export type ToolContent =
  | { readonly type: "text"; readonly text: string }
  | { readonly type: "file"; readonly uri: string; readonly mime: string; readonly name?: string }

export type ToolResultValue =
  | { readonly type: "json"; readonly value: unknown }
  | { readonly type: "text"; readonly value: string }
  | { readonly type: "content"; readonly value: readonly ToolContent[] }
  | { readonly type: "error"; readonly value: unknown }

/** The output of a tool that ran in this process: `structured` for programs, `content` for the model. */
export interface ToolOutput {
  readonly structured: JsonRecord
  readonly content: readonly ToolContent[]
}

export const ToolOutput = {
  /** `data` and `content` override what is derived from `value`. A string is its own content. */
  from(
    value: unknown,
    overrides: { readonly data?: unknown; readonly content?: readonly ToolContent[] } = {}
  ): ToolOutput {
    const { data = value, content = typeof value === "string" ? [{ type: "text", text: value }] : [] } = overrides
    return { structured: isRecord(data) ? data : { value: data }, content }
  },

  /** The model receives `content`, or the structured data if there is none. */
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
