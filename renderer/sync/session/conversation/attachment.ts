import { LONG_DATA_URL_LENGTH } from "#common/limits.ts"
import type { Part } from "#common/records/message.ts"
import { blobOfDataUrl } from "#renderer/platform/storage/draft-store.ts"

/** The object URLs by part id. Each one keeps its image in memory until it is revoked. */
const objectUrls = new Map<string, string>()

/**
 * Replaces a long data URL, in which the server sends an image, by an object URL. Copying, comparing and rendering such
 * a long text would block the page.
 */
export function withShortUrl(part: Part): Part {
  // Files that are mentioned in the text can be copied back into the prompt and stored there, so they keep their URL.
  if (part.type !== "file" || part.source) return part
  if (part.url.startsWith("blob:")) objectUrls.set(part.id, part.url)
  if (lacksBytes(part)) return { ...part, url: objectUrls.get(part.id) ?? "" }
  if (part.url.length < LONG_DATA_URL_LENGTH || !part.url.startsWith("data:")) return part
  const url = objectUrls.get(part.id) ?? URL.createObjectURL(blobOfDataUrl(part.url))
  objectUrls.set(part.id, url)
  return { ...part, url }
}

/** Events and pages leave out the content of a large file. It is only sent when the message is loaded. */
export const lacksBytes = (part: Part) => part.type === "file" && part.url === ""

/** Of other files, only the name is shown. */
export const lacksPicture = (part: Part) => lacksBytes(part) && part.type === "file" && part.mime.startsWith("image/")

/** Must be called when parts are removed from the store. They get new URLs when they are loaded again. */
export function releaseShortUrls(parts: readonly Part[]) {
  for (const { id } of parts) {
    const url = objectUrls.get(id)
    if (url) URL.revokeObjectURL(url)
    objectUrls.delete(id)
  }
}
