// Adapts a conversation to the model that will receive it.

import { isAbsolute } from "node:path"
import type { SharedV4ProviderOptions } from "@ai-sdk/provider"
import type { FilePart, ImagePart, ModelMessage, TextPart, ToolResultPart } from "ai"
import { isRecord, type JsonRecord } from "#common/json.ts"
import type { ProviderModalities, ProviderModel } from "#common/records/provider.ts"
import { toSystemReminder } from "#server/config/prompt-text.ts"
import { mergeRecords } from "#server/llm/merge.ts"
import { missingReasoning } from "#server/llm/protocol/chat-compatibility.ts"
import { hasTrait, isServedBy, sdkKey, usesProtocol } from "#server/provider/package.ts"

type Messages = readonly ModelMessage[]
type Part = Exclude<ModelMessage["content"], string>[number]
type UserPart = FilePart | ImagePart | TextPart

/** `options` are the call's settings, before `providerOptions` puts them under the package's key. */
export function message(messages: Messages, model: ProviderModel, options: JsonRecord): Messages {
  let adapted = withThinkingField(normalizeMessages(adaptFiles(messages, model), model), model)
  if (cachesPrompts(model, options)) adapted = applyCaching(adapted, model)

  const key = sdkKey(model.api.npm)
  if (key === undefined) return adapted
  if (key !== model.providerID) adapted = mapProviderOptions(adapted, renameProviderKey(model.providerID, key))
  // Item ids refer to stored responses. If nothing is stored, the provider would not find them.
  const dropsItemIDs = hasTrait(model, "responseItems") && options["store"] !== true
  return dropsItemIDs ? mapProviderOptions(adapted, withoutItemID(key)) : adapted
}

/** Whether cache marks should be added for this model. */
export function cachesPrompts(model: ProviderModel, options: JsonRecord) {
  const setsMarksItself = isServedBy(model, "gateway") || (usesProtocol(model, "messages") && "cacheControl" in options)
  return !setsMarksItself && (isClaude(model) || hasTrait(model, "cacheMarks"))
}

const isClaude = (model: ProviderModel) =>
  usesProtocol(model, "messages") ||
  ["anthropic", "google-vertex-anthropic"].includes(model.providerID) ||
  /anthropic|claude/.test(`${model.id} ${model.api.id}`)

/** Replaces files that the model can't read with a reminder, so that it can tell the user. Pictures get their path. */
const adaptFiles = (messages: Messages, model: ProviderModel): Messages =>
  messages.map((message) => {
    if (message.role !== "user" || typeof message.content === "string") return message
    const parts = message.content.map((part) => (part.type === "text" ? part : replaceIfUnsupported(part, model)))
    return { ...message, content: parts.flatMap(withPath) }
  })

/** Most protocols send no name with a picture, but the user may want it in a document. A pasted one has no path. */
function withPath(part: UserPart): readonly UserPart[] {
  const isPicture = part.type === "file" && part.mediaType.startsWith("image/")
  if (!isPicture || !isAbsolute(part.filename ?? "")) return [part]
  return [{ type: "text", text: `The user attached ${part.filename}:` }, part]
}

function replaceIfUnsupported(part: FilePart | ImagePart, { capabilities }: ProviderModel): UserPart {
  const modality = part.type === "image" ? "image" : mimeToModality(part.mediaType)
  if (modality === "image" && isEmpty(part.type === "image" ? part.image : part.data)) {
    const text = toSystemReminder("ERROR: Image file is empty or corrupted. Please provide a valid image.")
    return { type: "text", text }
  }
  if (modality === undefined || capabilities.input[modality]) return part
  const text = unreadableFileNote(modality, part.type === "file" ? part.filename : undefined)
  return { type: "text", text: toSystemReminder(text) }
}

/** The text that replaces a file, written for the model. */
export const unreadableFileNote = (modality: string, name?: string) =>
  `ERROR: Cannot read ${name ? `"${name}"` : modality} (this model does not support ${modality} input). Inform the user.`

export function mimeToModality(mime: string): keyof ProviderModalities | undefined {
  if (mime === "application/pdf") return "pdf"
  const [kind] = mime.split("/")
  return kind === "text" || kind === "image" || kind === "audio" || kind === "video" ? kind : undefined
}

const isEmpty = (data: unknown): boolean =>
  typeof data === "string" ? /^(data:[^;]+;base64,)?$/.test(data) : isRecord(data) && isEmpty(data["data"])

/** Corrects details for which providers would refuse the whole request. */
function normalizeMessages(messages: Messages, model: ProviderModel): Messages {
  // Claude refuses some characters in tool call ids, which other models may have used earlier in the conversation.
  const toAcceptedID = isClaude(model) ? (id: string) => id.replace(/[^\w-]/g, "_") : (id: string) => id
  const normalize = (part: Part): Part => {
    if (part.type === "text") return { ...part, text: sanitizeSurrogates(part.text) }
    if (part.type === "tool-call") return { ...part, toolCallId: toAcceptedID(part.toolCallId) }
    if (part.type !== "tool-result") return part
    return { ...part, toolCallId: toAcceptedID(part.toolCallId), output: sanitizeToolResultOutput(part.output) }
  }
  const normalized = messages.map((message) =>
    typeof message.content === "string"
      ? ({ ...message, content: sanitizeSurrogates(message.content) } as ModelMessage)
      : mapParts(message, normalize)
  )
  return messages.at(-1)?.role === "assistant" ? [...normalized, { role: "user", content: continuePrompt }] : normalized
}

/** Sent after an assistant message at the end, because many models refuse to continue from it. */
export const continuePrompt = toSystemReminder("Continue.")

/**
 * Servers that expect reasoning in a separate field refuse assistant messages without this field, even if there was no
 * reasoning.
 */
function withThinkingField(messages: Messages, model: ProviderModel): Messages {
  const field = thinkingField(model)
  if (field === undefined || !hasTrait(model, "extraFields")) return messages
  return messages.map((message) => {
    if (message.role !== "assistant") return message
    const parts = typeof message.content === "string" ? [] : message.content
    const thoughts = parts.map((part) => (part.type === "reasoning" ? part.text : "")).join("")
    const thinking = thoughts || (missingReasoning(model.api.id) ?? "")
    const providerOptions = mergeRecords(message.providerOptions ?? {}, { openaiCompatible: { [field]: thinking } })
    const content = parts.length > 0 ? parts.filter(({ type }) => type !== "reasoning") : message.content
    return { role: message.role, content, providerOptions: providerOptions as SharedV4ProviderOptions }
  })
}

function thinkingField({ capabilities: { interleaved }, api }: ProviderModel) {
  if (typeof interleaved === "object") return interleaved.field
  return missingReasoning(api.id) === undefined ? undefined : "reasoning_content"
}

/** Truncation can split a surrogate pair. */
const sanitizeSurrogates = (text: string) => text.toWellFormed()

function sanitizeToolResultOutput(output: ToolResultPart["output"]): ToolResultPart["output"] {
  if (output.type === "text" || output.type === "error-text")
    return { ...output, value: sanitizeSurrogates(output.value) }
  if (output.type !== "content") return output
  return {
    ...output,
    value: output.value.map((item) => (item.type === "text" ? { ...item, text: sanitizeSurrogates(item.text) } : item))
  }
}

/** Marks the first two system messages and the last two other messages. Providers accept four marks at most. */
function applyCaching(messages: Messages, model: ProviderModel): Messages {
  const system = messages.filter(({ role }) => role === "system").slice(0, 2)
  // OpenRouter documents marks only for texts of the system and the user, and its client drops those in an answer's parts.
  const marksPrompts = isServedBy(model, "openrouter")
  const others = messages.filter(({ role }) => role !== "system")
  const beforeLast = others.slice(0, -1).findLast(({ role }) => !marksPrompts || role === "user")
  const targets = new Set([...system, beforeLast, others.at(-1)])
  const marksMessages = /^anthropic$|bedrock/.test(model.providerID) || isServedBy(model, "bedrock")
  return messages.map((message) => {
    if (!targets.has(message)) return message
    const last = typeof message.content === "string" ? undefined : message.content.at(-1)
    if (marksMessages || last === undefined || isApproval(last)) return withCacheMark(message)
    return mapParts(message, (part) => (part === last ? withCacheMark(part) : part))
  })
}

const ephemeral = { type: "ephemeral" }
/** Contains the mark in the format of every package. */
const cacheMark = {
  anthropic: { cacheControl: ephemeral },
  openrouter: { cacheControl: ephemeral },
  bedrock: { cachePoint: { type: "default" } },
  openaiCompatible: { cache_control: ephemeral },
  copilot: { copilot_cache_control: ephemeral },
  alibaba: { cacheControl: ephemeral }
}

const withCacheMark = <T extends object>(target: T): T => ({
  ...target,
  providerOptions: mergeRecords(optionsOf(target) ?? {}, cacheMark)
})

type Transform = (options: SharedV4ProviderOptions) => SharedV4ProviderOptions

const renameProviderKey =
  (from: string, to: string): Transform =>
  (options) => {
    const { [from]: settings, ...others } = options
    return settings === undefined ? options : { ...others, [to]: settings }
  }

const withoutItemID =
  (key: string): Transform =>
  (options) => {
    const { itemId, ...settings } = options[key] ?? {}
    return itemId === undefined ? options : { ...options, [key]: settings }
  }

function mapProviderOptions(messages: Messages, transform: Transform): Messages {
  const withNewOptions = <T extends object>(target: T): T => {
    const options = optionsOf(target)
    return options === undefined ? target : { ...target, providerOptions: transform(options) }
  }
  return messages.map((message) =>
    withNewOptions(mapParts(message, (part) => (isApproval(part) ? part : withNewOptions(part))))
  )
}

const mapParts = (message: ModelMessage, change: (part: Part) => Part): ModelMessage =>
  typeof message.content === "string" ? message : ({ ...message, content: message.content.map(change) } as ModelMessage)

const optionsOf = (target: object) => (target as { readonly providerOptions?: SharedV4ProviderOptions }).providerOptions

const isApproval = ({ type }: Part) => type === "tool-approval-request" || type === "tool-approval-response"
