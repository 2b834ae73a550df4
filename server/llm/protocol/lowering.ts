// What every protocol needs to know of a conversation's parts before it writes them in its own words.

import { invalidRequest } from "#server/llm/error.ts"
import { type MediaPart } from "#server/llm/message.ts"
import { type ToolContent, type ToolResultValue } from "#server/llm/tool-output.ts"

export const imageTypes = ["image/png", "image/jpeg", "image/gif", "image/webp"]
const maxMediaBytes = 20 * 1024 * 1024

/** A picture or a document as providers take it. `protocol` is a name for people. */
export const mediaOf = (
  { mediaType, data }: Pick<MediaPart, "mediaType" | "data">,
  accepted: ReadonlyArray<string>,
  protocol: string
) => {
  const mime = mediaType.toLowerCase()
  if (!accepted.includes(mime)) throw invalidRequest(`${protocol} does not support media type ${mediaType}`)
  // Read and written anew, so that sloppy base64 can't make the provider refuse the conversation.
  const bytes = typeof data === "string" ? Buffer.from(data.slice(data.indexOf(",") + 1), "base64") : Buffer.from(data)
  if (bytes.length === 0) throw invalidRequest(`${protocol} media must contain valid base64`)
  if (bytes.length > maxMediaBytes) throw invalidRequest(`${protocol} media exceeds the ${maxMediaBytes} byte limit`)
  const base64 = bytes.toString("base64")
  return { mime, base64, dataUrl: `data:${mime};base64,${base64}` }
}

/** What a tool has given, as the texts and files in it. */
export const contentOf = (result: ToolResultValue): ReadonlyArray<ToolContent> => {
  if (result.type === "content") return result.value
  const { value } = result
  return [{ type: "text", text: typeof value === "string" ? value : JSON.stringify(value ?? null) }]
}
