// Parses multipart forms while they arrive. Node's own parser keeps everything in memory, and blocks the process for
// seconds if a file is large.

import { buffer } from "node:stream/consumers"
import { HttpError } from "#desktop/local/http/error.ts"

export interface UploadedFile {
  name: string
  bytes: Buffer<ArrayBuffer>
}

/** `store` must read the whole content of a file. */
export async function readForm<File>(
  body: AsyncIterable<Buffer>,
  contentType: string,
  store: (name: string, content: AsyncIterable<Buffer>) => Promise<File>
) {
  // `boundary="a b"` fills `quoted`, and `boundary=ab` fills `unquoted`, which ends at a semicolon
  // or space.
  const [, quoted, unquoted] = /^multipart\/form-data\b.*;\s*boundary=(?:"([^"]+)"|([^;\s]+))/i.exec(contentType) ?? []
  const boundary = quoted ?? unquoted
  if (!boundary) throw invalidForm()
  const fields = new Map<string, string>()
  const files: File[] = []
  const { readUntil, readText } = scan(body)
  const textUntil = async (marker: string) => (await buffer(readUntil(marker))).toString()

  // Skips to the first boundary, which has no line break before it if the body starts with it.
  await textUntil(`--${boundary}`)
  // The line break before a later boundary belongs to the delimiter, not to the content.
  const delimiter = `\r\n--${boundary}`
  // A line break after the boundary announces another part. The last boundary is followed by `--`
  // instead.
  while ((await readText(2)) === "\r\n") {
    const head = await textUntil("\r\n\r\n")
    const field = parameter(head, "name")
    const name = parameter(head, "filename")
    if (field === undefined) throw invalidForm()
    if (name === undefined) fields.set(field, await textUntil(delimiter))
    else files.push(await store(name, readUntil(delimiter)))
  }
  return { fields, files }
}

/**
 * Both readers take from the front of the same `buffered`, so one has to finish before the next
 * starts. If `readUntil` were left halfway, the rest of a file would be taken for the next part.
 */
function scan(body: AsyncIterable<Buffer>) {
  const chunks = body[Symbol.asyncIterator]()
  let buffered: Buffer = Buffer.alloc(0)

  async function readMore() {
    const { done, value } = await chunks.next()
    if (done) throw invalidForm()
    buffered = buffered.length > 0 ? Buffer.concat([buffered, value]) : value
  }

  return {
    /** Yields everything before the marker, and skips the marker. */
    async *readUntil(marker: string) {
      let at = buffered.indexOf(marker)
      for (; at === -1; at = buffered.indexOf(marker)) {
        // The end can be the beginning of the marker.
        const safeLength = Math.max(0, buffered.length - marker.length + 1)
        // With 10 bytes buffered and a marker of 4, 7 bytes are passed on and 3 stay, since the
        // next chunk may complete them.
        const before = buffered.subarray(0, safeLength)
        buffered = buffered.subarray(safeLength)
        yield before
        await readMore()
      }
      const last = buffered.subarray(0, at)
      buffered = buffered.subarray(at + marker.length)
      yield last
    },

    async readText(length: number) {
      while (buffered.length < length) await readMore()
      const text = buffered.toString("latin1", 0, length)
      buffered = buffered.subarray(length)
      return text
    }
  }
}

/**
 * Undoes the escapes for quotation marks and line breaks, so `a%22.zip` becomes `a".zip`. The
 * semicolon in the pattern keeps `name` from matching within `filename`.
 */
const parameter = (head: string, name: string) =>
  new RegExp(`^content-disposition:.*;\\s*${name}="([^"]*)"`, "im")
    .exec(head)?.[1]
    ?.replace(/%(22|0A|0D)/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

const invalidForm = () => new HttpError("invalid", "Invalid form")
