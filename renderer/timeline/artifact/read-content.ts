// Converts what a tool call has reported about a file into the content of its preview.

import { extensionOf } from "#common/file-name/file-type.ts"
import { type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import type { FileContent } from "#common/records/file.ts"
import type { FilePart } from "#common/records/message.ts"
import { textOfFile } from "#renderer/content/artifact/artifact-content.ts"
import { artifactMime } from "#renderer/content/artifact/kind.ts"
import { getArtifactKind, isBinaryDocument } from "#renderer/timeline/artifact/kind.ts"

/** Returns undefined unless the whole file was read. */
export function readArtifactContent(path: string, metadata: JsonRecord, attachments: readonly FilePart[] = []) {
  const attachmentURL = (type: string) =>
    attachments.find(({ mime, url }) => mime.startsWith(type) && url.startsWith(`data:${mime};base64,`))?.url
  const kind = getArtifactKind(path)
  if (kind === "image") return attachmentURL("image/")
  if (extensionOf(path) === "pdf") return attachmentURL("application/pdf")
  const { type, text, truncated, lineStart } = recordOf(metadata["display"])
  return kind && type === "file" && truncated === false && lineStart === 1 ? optionalText(text) : undefined
}

export function inlineFileContent(
  path: string,
  content: string | undefined,
  cached?: FileContent
): FileContent | undefined {
  if (content === undefined) return cached
  const [prefix, mimeType] = /^data:([^;,]+);base64,/.exec(content) ?? []
  if (prefix && mimeType) return { type: "binary", encoding: "base64", mimeType, content: content.slice(prefix.length) }
  return isBinaryDocument(path) ? cached : { type: "text", content }
}

/** Always a data URL. A network address written by the model would be requested without the user's consent. */
export const normalizeImageSrc = ({ content, mimeType }: FileContent, path: string) =>
  content ? `data:${artifactMime(path, mimeType)};base64,${content}` : undefined

/** A preview of a file that can't be decoded is empty. */
export function textOfContent(file: FileContent) {
  try {
    return textOfFile(file)
  } catch (error) {
    console.warn("Could not decode a file for its preview", error)
    return ""
  }
}
