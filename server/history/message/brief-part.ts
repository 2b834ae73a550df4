// Leaves out the content of large files for clients that show only their names.

import { pathToFileURL } from "node:url"
import type { FilePart } from "#common/message.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"

/**
 * Returns the URL that takes the place of the content, or undefined if clients need that. A paper that is mentioned in
 * the text gets the address of its file, because it is sent again if the user edits the prompt. Other quoted material
 * has no file.
 */
export function briefURL({ mime, source }: FilePart) {
  if (source === undefined) return ""
  return source.type === "file" && mime === PDF_MIME ? pathToFileURL(source.path).href : undefined
}
