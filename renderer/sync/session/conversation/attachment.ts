import { LONG_DATA_URL } from "#common/limits.ts"
import type { Part } from "#common/message.ts"
import { blobOfDataUrl } from "#renderer/platform/storage/draft-store.ts"

/** By part. Each keeps the whole picture in memory. */
const objectUrls = new Map<string, string>()

/**
 * The server gives a photograph as a data URL. Each copy, comparison and drawing of such a text holds the page up, so the
 * store has an object URL in its place.
 */
export function withShortUrl(part: Part): Part {
  // What is quoted in the text goes back into the prompt, and into its store, with this URL.
  if (part.type !== "file" || part.source) return part
  if (part.url.startsWith("blob:")) objectUrls.set(part.id, part.url)
  if (lacksBytes(part)) return { ...part, url: objectUrls.get(part.id) ?? "" }
  if (part.url.length < LONG_DATA_URL || !part.url.startsWith("data:")) return part
  const url = objectUrls.get(part.id) ?? URL.createObjectURL(blobOfDataUrl(part.url))
  objectUrls.set(part.id, url)
  return { ...part, url }
}

/** The server's events leave out the bytes of a large file; they stand in the message that is read. */
export const lacksBytes = (part: Part) => part.type === "file" && part.url === ""

/** For parts that leave the store. Read again, they get other URLs. */
export function releaseShortUrls(parts: readonly Part[]) {
  for (const { id } of parts) {
    const url = objectUrls.get(id)
    if (url) URL.revokeObjectURL(url)
    objectUrls.delete(id)
  }
}
