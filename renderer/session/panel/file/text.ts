/*
 * Decides by size, type and file name whether content that arrived as bytes can be shown as text.
 */
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { MAX_SHOWN_BYTES } from "#common/limits.ts"
import type { FileContent } from "#common/records/file.ts"
import { artifactBytes } from "#renderer/content/artifact/artifact-content.ts"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import { isBinaryDocument } from "#renderer/timeline/artifact/kind.ts"

/** Decodes texts in old Chinese encodings, which arrive as bytes. Returns other content unchanged. */
export function decodeFileText(path: string, content: FileContent): FileContent {
  // Checked before decoding, so that oversized content costs no work.
  const isLarge = content.omittedSize !== undefined || content.content.length > MAX_SHOWN_BYTES
  if (content.type === "text" || isLarge || !isTextFile(path)) return content
  const text = decodeAnyEncoding(artifactBytes(content))
  // A zero character suggests that the bytes weren't text after all, so the original content is
  // returned.
  return text.includes("\0") ? content : { type: "text", content: text }
}

/**
 * A file of unknown kind doesn't count as text, and neither does a binary document such as
 * `.xlsx`.
 */
function isTextFile(path: string) {
  const kind = artifactKind(path)
  return kind !== undefined && kind !== "image" && !isBinaryDocument(path)
}
