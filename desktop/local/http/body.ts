// Reads and validates a request's body, up to a size limit. It is read only when the route needs it.

import { randomUUID } from "node:crypto"
import { writeFile } from "node:fs/promises"
import type { IncomingMessage } from "node:http"
import { join } from "node:path"
import type { Readable } from "node:stream"
import { buffer } from "node:stream/consumers"
import * as z from "zod/mini"
import { parseJson } from "#common/json.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { readForm } from "#desktop/local/http/form.ts"

export type Incoming = Readable & Pick<IncomingMessage, "method" | "url" | "headers" | "socket">
export type Body = ReturnType<typeof bodyOf>

export const MEBIBYTE = 1024 * 1024

export function bodyOf(request: Incoming) {
  return {
    async json<Schema extends z.core.$ZodType>(schema: Schema, limitBytes = MEBIBYTE) {
      const parsed = z.safeParse(schema, parseJson((await buffer(readLimited(request, limitBytes))).toString()))
      if (parsed.success) return parsed.data
      const members = parsed.error.issues.map(({ path }) => path.join(".") || "body")
      throw new HttpError("invalid", `Invalid ${members.join(", ")}`)
    },

    form: (limitBytes: number) =>
      readForm(readLimited(request, limitBytes), request.headers["content-type"] ?? "", async (name, content) => ({
        name,
        bytes: await buffer(content)
      })),

    /**
     * Writes the files of the form to this folder, so they can be larger than the memory. `report` is called with the
     * part that has arrived, from 0 to 1.
     */
    formOnDisk: (folder: string, report?: (fraction: number) => void) =>
      readForm(readLimited(request, Infinity, report), request.headers["content-type"] ?? "", async (name, content) => {
        const path = join(folder, randomUUID())
        await writeFile(path, content, { mode: 0o600 })
        return { name, path }
      })
  }
}

async function* readLimited(
  request: Incoming,
  limitBytes = Infinity,
  report?: (fraction: number) => void
): AsyncGenerator<Buffer> {
  const total = Number(request.headers["content-length"])
  let size = 0
  // Closing the connection here would hide the error response from a client that is still sending.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length
    if (size > limitBytes) throw new HttpError("too_large", `The request is larger than ${limitBytes} bytes`)
    if (total > 0) report?.(size / total)
    yield chunk
  }
}
