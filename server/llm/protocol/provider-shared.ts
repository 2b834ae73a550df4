// Checks and conversions that all protocols share. `protocol` is the name for error messages.

import { invalidRequest, unsupportedContent } from "#server/llm/error.ts"
import type { ContentPart, MediaPart, Message, SystemMessage, TextPart } from "#server/llm/message.ts"
import type { ToolContent, ToolResultValue } from "#server/llm/tool-output.ts"
import { IMAGE_MIMES } from "#server/runtime/file/media-type.ts"

const allowedKinds: Readonly<Record<Message["role"], readonly ContentPart["type"][]>> = {
  system: ["text"],
  user: ["text", "media"],
  assistant: ["text", "reasoning", "tool-call"],
  tool: ["tool-result"]
}

/** Throws if a message contains parts that its role doesn't allow. */
export function checkContent(protocol: string, messages: readonly Message[]) {
  for (const { role, content } of messages) {
    const isAllowed = (part: ContentPart) =>
      allowedKinds[role].includes(part.type) ||
      (role === "assistant" && part.type === "tool-result" && part.providerExecuted)
    if (!content.every(isAllowed)) throw unsupportedContent(protocol, role, allowedKinds[role])
  }
}

/** Few models accept system messages after the first user message, so updates are sent as the user. */
export function wrappedSystemUpdate({ content }: SystemMessage): TextPart {
  const text = content.map(({ text }) => text.replaceAll("</system-update", "&lt;/system-update")).join("\n")
  const cache = content.at(-1)?.cache
  return { type: "text", text: `<system-update>\n${text}\n</system-update>`, ...(cache && { cache }) }
}

const VIDEO_MIMES = ["video/mp4", "video/webm", "video/quicktime"]
const AUDIO_MIMES = ["audio/wav", "audio/mp3", "audio/aiff", "audio/aac", "audio/ogg", "audio/flac"]
export const MEDIA_MIMES = [...IMAGE_MIMES, ...VIDEO_MIMES, ...AUDIO_MIMES]
const MAX_MEDIA_ENCODED_BYTES = 28 * 1024 * 1024
export const MAX_MEDIA_DECODED_BYTES = 20 * 1024 * 1024

/** Checks the type, encoding and size of a picture or document, and returns it in the forms that providers accept. */
export function validateMedia(
  protocol: string,
  { mediaType, data }: Pick<MediaPart, "mediaType" | "data">,
  accepted: readonly string[]
) {
  const refusal = (what: string) => invalidRequest(`${protocol} ${what}`)
  const tooLarge = () => refusal(`media exceeds the ${MAX_MEDIA_DECODED_BYTES} byte decoded limit`)
  const mime = mediaType.toLowerCase()
  if (!accepted.includes(mime)) throw refusal(`does not support media type ${mediaType}`)
  if (typeof data !== "string" && data.length > MAX_MEDIA_DECODED_BYTES) throw tooLarge()

  let base64 = typeof data === "string" ? data : Buffer.from(data).toString("base64")
  if (base64.startsWith("data:")) {
    const [head = "", type] = /^data:([^;,]+);base64,/.exec(base64) ?? []
    base64 = base64.slice(head.length)
    if (type === undefined || !isBase64(base64)) throw refusal("media data URL must contain valid base64")
    if (type.toLowerCase() !== mime) throw refusal(`media type ${mediaType} does not match data URL type ${type}`)
  }
  if (base64.length > MAX_MEDIA_ENCODED_BYTES) {
    throw refusal(`media exceeds the ${MAX_MEDIA_ENCODED_BYTES} byte encoded limit`)
  }
  if (base64 === "" || base64.length % 4 !== 0 || !isBase64(base64)) throw refusal("media must contain valid base64")
  const bytes = Buffer.from(base64, "base64")
  if (bytes.length > MAX_MEDIA_DECODED_BYTES) throw tooLarge()
  if (bytes.toString("base64") !== base64) throw refusal("media must contain canonical base64")
  return { mime, base64, dataUrl: `data:${mime};base64,${base64}`, bytes }
}

/** Searches for an invalid character: matching megabytes of valid ones overflows the stack. */
const isBase64 = (text: string) =>
  !/[^A-Za-z0-9+/]/.test(text.slice(0, -2)) && /^[A-Za-z0-9+/]*=*$/.test(text.slice(-2))

function toolResultText({ type, value }: ToolResultValue): string {
  const isPlain = type === "text" || (type === "error" && (typeof value !== "object" || value instanceof Error))
  return isPlain ? String(value) : JSON.stringify(value ?? null)
}

/** Returns a tool's result as a list of texts and files. */
export const contentOf = (result: ToolResultValue): readonly ToolContent[] =>
  result.type === "content" ? result.value : [{ type: "text", text: toolResultText(result) }]
