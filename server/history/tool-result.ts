// Converts tool calls into the results that a model reads. Providers reject a conversation in which a call hasn't
// exactly one result.

import type { ToolResultPart } from "ai"
import { isRecord } from "#common/json.ts"
import type { ToolPart } from "#common/records/message.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { mediaIn } from "#server/history/media.ts"
import { refusalOf } from "#server/history/refused-file.ts"
import { packageOf } from "#server/provider/package.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"

/** A picture or PDF in the toolkit's format. */
type Media = NonNullable<ReturnType<typeof mediaIn>>

interface ModelResult {
  readonly output: ToolResultPart["output"]
  /** Files that this model doesn't accept in a tool result. They are sent in a user message instead. */
  readonly media: readonly Media[]
}

type CompletedState = Extract<ToolPart["state"], { readonly status: "completed" }>

/** The whole text of a result that is a file. Left out if the model doesn't get the file. */
export const attachedFile = "The file is attached."

/** Takes the place of a picture in a result, for a model that can't see any. */
export const unseenPictureNote = (name = "A picture") =>
  `[${name} isn't shown to you, because you can't see pictures. The user can open it.]`

/** The field of a call's metadata that says how long the results of a step were, if they were too long for the model. */
export const withheldTokens = "withheldTokens"
/** The field that says how many tokens would have fitted, if that is known. */
export const fittingTokens = "fittingTokens"

/** Returns what the model gets in place of a result that was cleared, or undefined if it gets the result. */
export function clearedOutput({ time, metadata }: CompletedState): string | undefined {
  if (time.compacted === undefined) return undefined
  const tokens = metadata[withheldTokens]
  if (typeof tokens !== "number") return "[Old tool result content cleared]"
  const room = metadata[fittingTokens]
  const advice = typeof room === "number" ? `Read at most ${room.toLocaleString("en")} at once.` : "Read less at once."
  return `The results of this step did not fit (${tokens.toLocaleString("en")} tokens together). ${advice}`
}

export function resultOf({ state }: ToolPart, model: ProviderModel): ModelResult {
  // After a crash, a stored call may still be marked as running.
  if (state.status === "pending" || state.status === "running") return failedResult("Tool execution aborted")
  if (state.status === "error") return failedResult(state.error)
  const cleared = clearedOutput(state)
  if (cleared !== undefined) return { output: toModelOutput(cleared), media: [] }

  const media: Media[] = []
  const notes: string[] = []
  const { withheld } = state.metadata
  for (const [index, file] of (state.attachments ?? []).entries()) {
    const problem = isRecord(withheld) ? withheld[index] : undefined
    const refusal = refusalOf(file, model)
    const part = mediaIn(file)
    if (refusal !== undefined) notes.push(`[${refusal}]`)
    else if (typeof problem === "string") notes.push(`[This picture cannot be shown to you. ${problem}]`)
    // The text of a PDF file takes its place later.
    else if (part && part.mediaType !== PDF_MIME && !model.capabilities.input.image)
      notes.push(unseenPictureNote(part.filename))
    else if (part?.data.data) media.push(part)
    else notes.push(`[Attached ${file.mime}: ${file.filename ?? "file"}]`)
  }
  const output = state.output + exitNote(state.metadata["exit"])
  const text = (output === attachedFile && notes.length > 0 ? notes : [output, ...notes]).join("\n")
  const isAcceptedInResult = ({ mediaType }: Media) =>
    packageOf(model).acceptsInToolResult?.(mediaType, model.api) === true
  return {
    output: toModelOutput(text, media.filter(isAcceptedInResult)),
    media: media.filter((part) => !isAcceptedInResult(part))
  }
}

function toModelOutput(text: string, media: readonly Media[] = []): ModelResult["output"] {
  if (media.length === 0) return { type: "text", value: text }
  const textParts = text.trim() === "" ? [] : [{ type: "text" as const, text }]
  return { type: "content", value: [...textParts, ...media] }
}

/** Adds the exit code, because many commands fail without any output. */
const exitNote = (code: unknown) => (typeof code === "number" && code !== 0 ? `\n\n(exit code ${code})` : "")

const failedResult = (value: string): ModelResult => ({ output: { type: "error-text", value }, media: [] })
