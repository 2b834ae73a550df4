// Leaves out the content of large files for clients that show only their names.

import { pathToFileURL } from "node:url"
import { LONG_DATA_URL_LENGTH } from "#common/limits.ts"
import type { FilePart, Part } from "#common/message.ts"
import { hasAttachments } from "#server/runtime/event/attachment.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"

/** Returns the same object if there is nothing to leave out. Pictures stay. */
export function toBriefPart(part: Part): Part {
  if (part.type === "file") {
    const url = isUnseen(part) ? briefURL(part) : undefined
    return url === undefined ? part : { ...part, url }
  }
  if (part.type !== "tool" || part.state.status !== "completed" || !part.state.attachments?.some(isUnseen)) return part
  // Clients that show a file which a tool has read take it from the disk.
  const attachments = part.state.attachments.map((file) => (isUnseen(file) ? { ...file, url: "" } : file))
  return { ...part, state: { ...part.state, attachments } }
}

export const isLargeFile = ({ url }: Pick<FilePart, "url">) =>
  url.startsWith("data:") && (url.length >= LONG_DATA_URL_LENGTH || hasAttachments(url))

const isUnseen = (file: FilePart) => !file.mime.startsWith("image/") && isLargeFile(file)

/**
 * Returns undefined if clients need the content. A paper that is mentioned in the text gets the address of its file,
 * because it is sent again if the user edits the prompt. Other quoted material has no file.
 */
function briefURL({ mime, source }: FilePart) {
  if (source === undefined) return ""
  return source.type === "file" && mime === PDF_MIME ? pathToFileURL(source.path).href : undefined
}
