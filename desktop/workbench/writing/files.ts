// Uploads and exports files of writing documents.

import type { WritingFileFormat, WritingUpload } from "#common/bridge/writing.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { WritingRefusal } from "#desktop/workbench/writing/refusal.ts"
import { writingPath } from "#desktop/workbench/writing/routes.ts"

interface Scope {
  client: QuorvelClient
  userID: string
}

interface UploadKind {
  route: string
  maxBytes: number
  /** Allowed file extensions and their media types. */
  mediaTypes: Readonly<Record<string, string>>
}

const TIMEOUT_MS = 300_000
const MIB = 1024 * 1024

const DOCUMENT: UploadKind = {
  route: writingPath("documents", "upload"),
  maxBytes: 100 * MIB,
  mediaTypes: {
    docx: "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
    md: "text/markdown",
    markdown: "text/markdown",
    txt: "text/plain"
  }
}

const IMAGE: UploadKind = {
  route: writingPath("chat-images", "upload"),
  maxBytes: 15 * MIB,
  mediaTypes: { png: "image/png", jpg: "image/jpeg", jpeg: "image/jpeg", webp: "image/webp", gif: "image/gif" }
}

/**
 * The path segments after the document's id. A preview is a PDF too, but has a route of its own.
 */
const FILE_PARTS: Readonly<Record<WritingFileFormat, readonly [string, string]>> = {
  docx: ["export", "docx"],
  pdf: ["export", "pdf"],
  md: ["export", "md"],
  preview: ["preview", "pdf"]
}

/**
 * Checks the file against the limits of its kind before a form is built, so a refused file causes
 * no request. Only `image: true` selects the image rules: a PNG without it is checked as a
 * document and refused.
 */
export async function uploadWriting({ client, userID }: Scope, { bytes, name, image, projectID }: WritingUpload) {
  const { route, maxBytes, mediaTypes } = image === true ? IMAGE : DOCUMENT
  // The extension is compared in lower case: "热岛.PNG" gives "png". A name without one gives "",
  // which is in neither table.
  const extension = /\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? ""
  // hasOwn keeps inherited keys such as "constructor" from passing as extensions. The maximum size
  // itself is accepted, an empty file isn't.
  const isAccepted = Object.hasOwn(mediaTypes, extension) && bytes.byteLength > 0 && bytes.byteLength <= maxBytes
  if (!isAccepted) throw new WritingRefusal("invalid")

  const payload = new FormData()
  // Only the part after the last slash or backslash is sent, so "稿/初稿.md" becomes "初稿.md". The s
  // flag lets the pattern cross line breaks in a name.
  payload.set("file", new Blob([bytes], { type: mediaTypes[extension]! }), name.replace(/^.*[/\\]/s, ""))
  if (projectID) payload.set("project_id", projectID)
  return client.request("POST", route, { payload, userID, timeoutMs: TIMEOUT_MS })
}

export async function writingFile({ client, userID }: Scope, documentID: string, format: WritingFileFormat) {
  // The format is checked at run time as well, because an unknown one would have no segments to
  // spread into the path.
  if (!isWritingID(documentID) || !Object.hasOwn(FILE_PARTS, format)) throw new WritingRefusal("invalid")
  const path = writingPath("documents", documentID, ...FILE_PARTS[format])
  const response = await client.download("GET", path, { userID, timeoutMs: TIMEOUT_MS })
  return new Uint8Array(await response.arrayBuffer())
}

/**
 * Dots and slashes are excluded, so an accepted id stays a single path segment.
 */
export const isWritingID = (value: unknown) => typeof value === "string" && /^[\w-]{1,160}$/.test(value)
