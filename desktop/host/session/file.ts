import { openAsBlob } from "node:fs"
import { stat } from "node:fs/promises"
import { fileTypeOf } from "#common/file-name/file-type.ts"

/** Returns the same response as Chromium for a "file:" address. Rejects if the file doesn't exist. */
export async function fileResponse(url: URL, range: string | null = null): Promise<Response> {
  if (!(await stat(url)).isFile()) throw new Error("net::ERR_FILE_NOT_FOUND")
  const file = await openAsBlob(url)
  const { size } = file
  const headers = new Headers({
    "content-type": fileTypeOf(url.pathname)?.mime ?? "application/octet-stream"
  })
  const [requestedRange, from, to] = /^bytes=(?=\d|-\d)(\d*)-(\d*)$/.exec(range ?? "") ?? []
  const start = !requestedRange ? 0 : from ? Number(from) : Math.max(0, size - Number(to))
  const end = from && to ? Math.min(Number(to) + 1, size) : size
  if (requestedRange && start >= end)
    return new Response(null, { status: 416, headers: { "content-range": `bytes */${size}` } })
  if (requestedRange) headers.set("content-range", `bytes ${start}-${end - 1}/${size}`)
  headers.set("accept-ranges", "bytes")
  headers.set("content-length", String(end - start))
  return new Response(file.slice(start, end), { status: requestedRange ? 206 : 200, headers })
}
