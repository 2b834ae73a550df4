// Converts tool calls into the results that a model reads. Providers reject a conversation in which a call hasn't
// exactly one result.

import type { ToolResultPart } from "ai"
import { isRecord } from "#common/json.ts"
import type { FilePart, ToolPart } from "#common/message.ts"
import type { ProviderModel } from "#common/provider.ts"
import { packageOf } from "#server/provider/package.ts"
import { ATTACHMENT_MIMES, PDF_MIME, SIGNATURE_BYTES, sniffAttachmentMime } from "#server/runtime/file/media-type.ts"

/** A picture or PDF in the toolkit's format. */
type Media = NonNullable<ReturnType<typeof mediaIn>>

interface ModelResult {
  readonly output: ToolResultPart["output"]
  /** Files that this model doesn't accept in a tool result. They are sent in a user message instead. */
  readonly media: readonly Media[]
}

type Completed = Extract<ToolPart["state"], { readonly status: "completed" }>

/** The field of a call's metadata that says how long the results of a step were, if they were too long for the model. */
export const withheldTokens = "withheldTokens"

/** Returns what the model gets in place of a result that was cleared, or undefined if it gets the result. */
export function clearedOutput({ time, metadata }: Completed): string | undefined {
  if (time.compacted === undefined) return undefined
  const tokens = metadata[withheldTokens]
  return typeof tokens === "number"
    ? `These results did not fit (${tokens.toLocaleString("en")} tokens). Read less at once.`
    : "[Old tool result content cleared]"
}

export function resultOf({ state }: ToolPart, model: ProviderModel): ModelResult {
  // After a crash, a stored call may still be marked as running.
  if (state.status === "pending" || state.status === "running") return failed("Tool execution aborted")
  if (state.status === "error") return failed(state.error)
  const cleared = clearedOutput(state)
  if (cleared !== undefined) return { output: toModelOutput(cleared), media: [] }

  const media: Media[] = []
  let text = state.output + exitNote(state.metadata["exit"])
  const { withheld } = state.metadata
  for (const [index, file] of (state.attachments ?? []).entries()) {
    const flaw = isRecord(withheld) ? withheld[index] : undefined
    const part = mediaIn(file)
    if (typeof flaw === "string") text += `\n[This picture cannot be shown to you. ${flaw}]`
    else if (part?.data.data) media.push(part)
    else text += `\n[Attached ${file.mime}: ${file.filename ?? "file"}]`
  }
  const isTaken = ({ mediaType }: Media) => packageOf(model).takesInResult?.(mediaType, model.api) === true
  return { output: toModelOutput(text, media.filter(isTaken)), media: media.filter((part) => !isTaken(part)) }
}

function toModelOutput(text: string, media: readonly Media[] = []): ModelResult["output"] {
  if (media.length === 0) return { type: "text", value: text }
  const words = text.trim() === "" ? [] : [{ type: "text" as const, text }]
  return { type: "content", value: [...words, ...media] }
}

/** Adds the exit code, because many commands fail without any output. */
const exitNote = (code: unknown) => (typeof code === "number" && code !== 0 ? `\n\n(exit code ${code})` : "")

const failed = (value: string): ModelResult => ({ output: { type: "error-text", value }, media: [] })

/** Returns undefined for types that providers reject. The text of other files was added when they were attached. */
export function mediaIn({ mime, url, filename }: Pick<FilePart, "mime" | "url" | "filename">) {
  const [head, data] = url.split(";base64,", 2)
  if (data === undefined || !head?.startsWith("data:")) return undefined
  if (!mime.startsWith("image/") && mime !== PDF_MIME) return undefined
  // Providers reject a picture whose media type doesn't match its content.
  const mediaType = sniffAttachmentMime(Buffer.from(data.slice(0, 2 * SIGNATURE_BYTES), "base64"), mime)
  if (!ATTACHMENT_MIMES.includes(mediaType)) return undefined
  const content = { type: "data" as const, data }
  return { type: "file" as const, mediaType, data: content, ...(filename !== undefined && { filename }) }
}
