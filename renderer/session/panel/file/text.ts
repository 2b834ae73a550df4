import type { FileContent } from "#common/file.ts"
import { MAX_SHOWN_BYTES } from "#common/limits.ts"
import { artifactBytes, decodeText } from "#renderer/review/artifact/artifact-content.ts"
import { artifactKind } from "#renderer/review/artifact/kind.ts"
import { isBinaryDocument } from "#renderer/timeline/artifact/kind.ts"

/** A text in an old Chinese encoding comes as bytes, and would have no lines to read and to comment on. */
export function withText(path: string, content: FileContent): FileContent {
  const isLarge = content.omittedSize !== undefined || content.content.length > MAX_SHOWN_BYTES
  if (content.type === "text" || isLarge || !holdsText(path)) return content
  const text = decodeText(artifactBytes(content))
  return text.includes("\0") ? content : { type: "text", content: text }
}

function holdsText(path: string) {
  const kind = artifactKind(path)
  return kind !== undefined && kind !== "image" && !isBinaryDocument(path)
}
