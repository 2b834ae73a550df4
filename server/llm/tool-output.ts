// The result of a tool call, as the model is told.

import { type JsonRecord } from "#common/json.ts"

/** By provider family ("anthropic", "openai", "google", "bedrock"): what that provider wants to see again. */
export type ProviderMetadata = Readonly<Record<string, JsonRecord>>

export type ToolContent =
  | { readonly type: "text"; readonly text: string }
  | { readonly type: "file"; readonly uri: string; readonly mime: string; readonly name?: string }

export type ToolResultValue =
  | { readonly type: "json"; readonly value: unknown }
  | { readonly type: "text"; readonly value: string }
  | { readonly type: "content"; readonly value: ReadonlyArray<ToolContent> }
  | { readonly type: "error"; readonly value: unknown }
