// Fits a conversation to the model that is about to read it.

import type { SharedV4ProviderOptions } from "@ai-sdk/provider"
import type { FilePart, ModelMessage, TextPart, ToolResultPart } from "ai"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { type ProviderModalities, type ProviderModel } from "#common/provider.ts"
import { mergeRecords } from "#server/llm/merge-records.ts"

/** `options` are the call's own settings, before they are filed under the provider's key. */
export const message = (messages: ReadonlyArray<ModelMessage>, model: ProviderModel, options: JsonRecord) => {
  const readable = messages.map((message) => mapParts(message, (part) => fitPart(part, model, message.role)))
  const marked = cachesPrompts(model, options) ? applyCaching(readable, model) : readable
  // The provider keeps no responses that these could refer to.
  const forgets = model.api.npm === "@ai-sdk/openai" && options["store"] !== true
  return forgets ? marked.map((message) => mapProviderOptions(message, withoutItemID)) : marked
}

type Part = Exclude<ModelMessage["content"], string>[number]

/** Content that is a plain text counts as one part. */
const mapParts = (message: ModelMessage, change: (part: Part) => Part): ModelMessage => {
  const content =
    typeof message.content === "string"
      ? (change({ type: "text", text: message.content }) as TextPart).text
      : message.content.map(change)
  return { ...message, content } as ModelMessage
}

const fitPart = (part: Part, model: ProviderModel, role: ModelMessage["role"]): Part => {
  if (part.type === "file" && role === "user") return readableFile(part, model)
  if (part.type === "text") return { ...part, text: part.text.toWellFormed() }
  if (part.type === "tool-call") return { ...part, toolCallId: acceptedCallID(part.toolCallId, model) }
  if (part.type !== "tool-result") return part
  return { ...part, toolCallId: acceptedCallID(part.toolCallId, model), output: wellFormedOutput(part.output) }
}

/** What the model can't read becomes a sentence that lets it tell the user so. */
const readableFile = (part: FilePart, { capabilities }: ProviderModel): FilePart | TextPart => {
  const { mediaType, filename } = part
  const modality = mimeToModality(mediaType)
  if (modality === "image" && isRecord(part.data) && part.data["data"] === "") {
    return { type: "text", text: "ERROR: Image file is empty or corrupted. Please provide a valid image." }
  }
  if (modality === undefined || capabilities.input[modality]) return part
  const name = filename ? `"${filename}"` : modality
  const text = `ERROR: Cannot read ${name} (this model does not support ${modality} input). Inform the user.`
  return { type: "text", text }
}

const mimeToModality = (mime: string): keyof ProviderModalities | undefined => {
  if (mime === "application/pdf") return "pdf"
  const [kind] = mime.split("/")
  return kind === "text" || kind === "image" || kind === "audio" || kind === "video" ? kind : undefined
}

/** A text that was cut inside a character makes some providers refuse the whole request. */
const wellFormedOutput = (output: ToolResultPart["output"]): ToolResultPart["output"] => {
  if (output.type === "text" || output.type === "error-text") return { ...output, value: output.value.toWellFormed() }
  if (output.type !== "content") return output
  const value = output.value.map((item) => (item.type === "text" ? { ...item, text: item.text.toWellFormed() } : item))
  return { ...output, value }
}

/** Claude refuses identifiers that other models gave their calls earlier in the conversation. */
const acceptedCallID = (id: string, model: ProviderModel) => (isClaude(model) ? id.replace(/[^\w-]/g, "_") : id)

const isClaude = ({ id, providerID, api }: ProviderModel) =>
  api.npm === "@ai-sdk/anthropic" ||
  providerID === "anthropic" ||
  [id, api.id].some((name) => name.includes("anthropic") || name.includes("claude"))

/** Whether the model reads a marked beginning of the conversation from its cache. */
export const cachesPrompts = (model: ProviderModel, options: JsonRecord) =>
  isClaude(model) && !(model.api.npm === "@ai-sdk/anthropic" && "cacheControl" in options)

const cacheMark = {
  anthropic: { cacheControl: { type: "ephemeral" } },
  openaiCompatible: { cache_control: { type: "ephemeral" } }
}

/** Marks the first two system messages and the last two others. */
const applyCaching = (messages: ReadonlyArray<ModelMessage>, { providerID }: ProviderModel) => {
  const system = messages.filter(({ role }) => role === "system").slice(0, 2)
  const others = messages.filter(({ role }) => role !== "system").slice(-2)
  const targets = new Set([...system, ...others])
  return messages.map((message) => {
    if (!targets.has(message)) return message
    const last = typeof message.content === "string" ? undefined : message.content.at(-1)
    if (providerID === "anthropic" || last === undefined) return mark(message)
    return mapParts(message, (part) => (part === last ? mark(part) : part))
  })
}

const mark = <T extends object>(target: T): T => {
  const known =
    "providerOptions" in target ? (target.providerOptions as SharedV4ProviderOptions | undefined) : undefined
  return { ...target, providerOptions: mergeRecords(known ?? {}, cacheMark) }
}

const withoutItemID = (options: SharedV4ProviderOptions) => {
  const { itemId: _, ...openai } = options["openai"] ?? {}
  return "openai" in options ? { ...options, openai } : options
}

const mapProviderOptions = (
  message: ModelMessage,
  change: (options: SharedV4ProviderOptions) => SharedV4ProviderOptions
): ModelMessage => {
  const changed = <T extends object>(target: T): T =>
    "providerOptions" in target && target.providerOptions !== undefined
      ? { ...target, providerOptions: change(target.providerOptions as SharedV4ProviderOptions) }
      : target
  return changed(mapParts(message, changed))
}
