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
  const [, quoted, bare] = /^multipart\/form-data\b.*;\s*boundary=(?:"([^"]+)"|([^;\s]+))/i.exec(contentType) ?? []
  const boundary = quoted ?? bare
  if (!boundary) throw invalid()
  const fields = new Map<string, string>()
  const files: File[] = []
  const { until, take } = scan(body)
  const textUntil = async (marker: string) => (await buffer(until(marker))).toString()

  await textUntil(`--${boundary}`)
  const delimiter = `\r\n--${boundary}`
  while ((await take(2)) === "\r\n") {
    const head = await textUntil("\r\n\r\n")
    const field = parameter(head, "name")
    const name = parameter(head, "filename")
    if (field === undefined) throw invalid()
    if (name === undefined) fields.set(field, await textUntil(delimiter))
    else files.push(await store(name, until(delimiter)))
  }
  return { fields, files }
}

function scan(body: AsyncIterable<Buffer>) {
  const chunks = body[Symbol.asyncIterator]()
  let ahead: Buffer = Buffer.alloc(0)

  async function more() {
    const { done, value } = await chunks.next()
    if (done) throw invalid()
    ahead = ahead.length > 0 ? Buffer.concat([ahead, value]) : value
  }

  return {
    /** Yields everything before the marker, and skips the marker. */
    async *until(marker: string) {
      let at = ahead.indexOf(marker)
      for (; at === -1; at = ahead.indexOf(marker)) {
        // The end can be the beginning of the marker.
        const safe = Math.max(0, ahead.length - marker.length + 1)
        const before = ahead.subarray(0, safe)
        ahead = ahead.subarray(safe)
        yield before
        await more()
      }
      const last = ahead.subarray(0, at)
      ahead = ahead.subarray(at + marker.length)
      yield last
    },

    async take(length: number) {
      while (ahead.length < length) await more()
      const taken = ahead.toString("latin1", 0, length)
      ahead = ahead.subarray(length)
      return taken
    }
  }
}

const parameter = (head: string, name: string) =>
  new RegExp(`^content-disposition:.*;\\s*${name}="([^"]*)"`, "im")
    .exec(head)?.[1]
    ?.replace(/%(22|0A|0D)/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

const invalid = () => new HttpError("invalid", "Invalid form")
