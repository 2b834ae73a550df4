// Files that a provider has refused. They stay in the conversation, but the model gets the provider's words instead, or
// every later request would be refused as well.

import type { FilePart, Part, StoredMessage } from "#common/message.ts"
import type { ProviderModel } from "#common/provider.ts"
import { mediaIn } from "#server/history/media.ts"
import { mimeToModality } from "#server/provider/message.ts"

/** Some servers repeat the whole file in their error. */
const MAX_REASON_LENGTH = 500

const keyOf = ({ providerID, id }: ProviderModel) => `${providerID}/${id}`

/** Returns the text that the model gets in place of the file, or undefined if it gets the file. */
export function refusalOf({ refused = {}, filename, mime }: FilePart, model: ProviderModel) {
  const reason = refused[keyOf(model)]
  if (reason === undefined) return undefined
  return `The provider refused the file "${filename ?? mime}", so it isn't shown to you. Inform the user. Its words: ${reason}`
}

/** Returns the ids of the parts whose files this model gets for the first time with the next request. */
export function partsWithNewFiles(history: readonly StoredMessage[], model: ProviderModel): ReadonlySet<string> {
  const accepted = history.findLastIndex(
    ({ info }) =>
      info.role === "assistant" &&
      info.providerID === model.providerID &&
      info.modelID === model.id &&
      info.finish !== undefined &&
      info.error === undefined
  )
  // The last answer itself counts too, because the results of its tools are sent after it.
  const parts = history.slice(Math.max(accepted, 0)).flatMap((message) => message.parts)
  return new Set(parts.filter((part) => filesIn(part).some((file) => isShown(file, model))).map(({ id }) => id))
}

export function withRefusal(part: Part, model: ProviderModel, reason: string): Part {
  const words = reason.slice(0, MAX_REASON_LENGTH).toWellFormed()
  const mark = (file: FilePart) =>
    isShown(file, model) ? { ...file, refused: { ...file.refused, [keyOf(model)]: words } } : file
  if (part.type === "file") return mark(part)
  if (part.type !== "tool" || part.state.status !== "completed") return part
  return { ...part, state: { ...part.state, attachments: filesIn(part).map(mark) } }
}

function filesIn(part: Part): readonly FilePart[] {
  if (part.type === "file") return [part]
  const isSent = part.type === "tool" && part.state.status === "completed" && part.state.time.compacted === undefined
  return isSent ? (part.state.attachments ?? []) : []
}

function isShown(file: FilePart, model: ProviderModel) {
  const modality = mimeToModality(mediaIn(file)?.mediaType ?? "")
  return modality !== undefined && model.capabilities.input[modality] && refusalOf(file, model) === undefined
}
