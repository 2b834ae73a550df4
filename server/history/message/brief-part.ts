// Leaves out the content of large files for clients that show only their names.

import { LONG_DATA_URL_LENGTH } from "#common/limits.ts"
import type { FilePart, Part } from "#common/records/message.ts"
import { hasAttachments } from "#server/runtime/event/attachment.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"

/** Returns the same object if there is nothing to leave out. Pictures stay. */
export function toBriefPart(part: Part): Part {
  if (part.type === "file") return isUnseen(part) && !isQuote(part) ? { ...part, url: "" } : part
  if (part.type !== "tool" || part.state.status !== "completed" || !part.state.attachments?.some(isUnseen)) return part
  // Clients that show a file which a tool has read take it from the disk.
  const attachments = part.state.attachments.map((file) => (isUnseen(file) ? { ...file, url: "" } : file))
  return { ...part, state: { ...part.state, attachments } }
}

export const isLargeFile = ({ url }: Pick<FilePart, "url">) =>
  url.startsWith("data:") && (url.length >= LONG_DATA_URL_LENGTH || hasAttachments(url))

const isUnseen = (file: FilePart) => !file.mime.startsWith("image/") && isLargeFile(file)

/** Quoted material has no file, unlike a paper that is mentioned in the text. */
const isQuote = ({ mime, source }: FilePart) => source !== undefined && !(source.type === "file" && mime === PDF_MIME)
