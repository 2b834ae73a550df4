// Files that a provider has refused, in the messages of the second runtime.

import type { SessionMessage } from "#common/records/v2/message.ts"
import { toSystemReminder } from "#server/config/prompt-text.ts"
import { mediaIn } from "#server/history/media.ts"
import { messagesNewToModel, type Model, modelKey, refusalText } from "#server/history/refused-file.ts"
import { mimeToModality } from "#server/provider/request/message.ts"

interface File {
  readonly uri: string
  readonly mime: string
  readonly name?: string
}

/** `readable` lists the kinds of files that the model can be shown. */
interface Reader extends Model {
  readonly readable: readonly string[]
}

/**
 * A file for which no modality is found doesn't count as shown. So it neither makes a message
 * count as having files for this model nor gets replaced after a refusal.
 */
function isShown({ uri: url, mime }: File, { readable }: Reader) {
  const modality = mimeToModality(mediaIn({ url, mime })?.mediaType ?? "")
  return modality !== undefined && readable.includes(modality)
}

/** Returns the messages whose files this model gets for the first time with the next request. */
export const messagesWithNewFiles = (messages: readonly SessionMessage[], model: Reader) =>
  messagesWithFiles(
    messagesNewToModel(messages, model, (message) => (message.type === "assistant" ? message : undefined)),
    model
  )

/** Returns the messages whose pictures this model gets. */
export const messagesWithPictures = (messages: readonly SessionMessage[], model: Reader) =>
  messagesWithFiles(messages, { ...model, readable: model.readable.filter((kind) => kind === "image") })

/**
 * A message with a refusal on record for this model is left out, so its files aren't counted
 * again. Otherwise one shown file is enough.
 */
const messagesWithFiles = (messages: readonly SessionMessage[], model: Reader) =>
  messages.filter(
    (message) => reasonIn(message, model) === undefined && filesIn(message).some((file) => isShown(file, model))
  )

/**
 * Reasons are kept per model: a refusal by one model leaves those of the others in place, and a
 * second one by the same model overwrites its first reason.
 */
export const withRefusal = (
  message: SessionMessage,
  { model, reason }: { readonly model: Model; readonly reason: string }
): SessionMessage =>
  message.type === "user" || message.type === "assistant"
    ? { ...message, refused: { ...message.refused, [modelKey(model)]: reason } }
    : message

/** Replaces the files that the model's provider has refused by its words. */
export function withoutRefusedFiles(message: SessionMessage, model: Reader): SessionMessage {
  const reason = reasonIn(message, model)
  if (reason === undefined) return message
  // A file without a name is described by its media type.
  const explain = ({ name, mime }: File) => refusalText(name ?? mime, reason)
  if (message.type === "user") {
    const { text, files = [] } = message
    // The reason belongs to the whole message, not to one file, so every file that this model
    // would be shown goes. Files of a kind it can't read stay in `files` and aren't mentioned in
    // the text.
    const refused = files.filter((file) => isShown(file, model))
    return {
      ...message,
      text: [text, ...refused.map((file) => toSystemReminder(explain(file)))].join("\n\n"),
      files: files.filter((file) => !refused.includes(file))
    }
  }
  if (message.type !== "assistant") return message
  const content = message.content.map((item) => {
    // This has to match the places where `filesIn` looks, or a message could count as having files
    // that are never replaced.
    if (item.type !== "tool" || item.state.status !== "completed") return item
    // The explanation takes the position of the file, so the other parts of the output keep their
    // order.
    const result = item.state.content.map((part) =>
      part.type === "file" && isShown(part, model) ? { type: "text" as const, text: `[${explain(part)}]` } : part
    )
    return { ...item, state: { ...item.state, content: result } }
  })
  return { ...message, content }
}

/**
 * Message types without the field `refused` give undefined, the same as a message that this model
 * hasn't refused.
 */
const reasonIn = (message: SessionMessage, model: Model) =>
  "refused" in message ? message.refused?.[modelKey(model)] : undefined

function filesIn(message: SessionMessage): readonly File[] {
  if (message.type === "user") return message.files ?? []
  if (message.type !== "assistant") return []
  return message.content.flatMap((item) =>
    item.type === "tool" && item.state.status === "completed"
      ? item.state.content.filter((part) => part.type === "file")
      : []
  )
}
