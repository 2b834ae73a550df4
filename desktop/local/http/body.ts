// Reads and validates a request's body, up to a size limit. It is read only when the route needs it.

import type { IncomingMessage } from "node:http"
import type { Readable } from "node:stream"
import * as z from "zod/mini"
import { parseJson } from "#common/json.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { parseForm } from "#desktop/local/http/form.ts"

export type Incoming = Readable & Pick<IncomingMessage, "method" | "url" | "headers" | "socket">
export type Body = ReturnType<typeof bodyOf>

export const MEBIBYTE = 1024 * 1024

export function bodyOf(request: Incoming) {
  return {
    async json<Schema extends z.core.$ZodType>(schema: Schema, limitBytes = MEBIBYTE) {
      const parsed = z.safeParse(schema, parseJson((await read(request, limitBytes)).toString()))
      if (parsed.success) return parsed.data
      const members = parsed.error.issues.map(({ path }) => path.join(".") || "body")
      throw new HttpError("invalid", `Invalid ${members.join(", ")}`)
    },

    async form(limitBytes: number) {
      const body = await read(request, limitBytes)
      try {
        return parseForm(body, request.headers["content-type"] ?? "")
      } catch (cause) {
        throw new HttpError("invalid", "Invalid form", { cause })
      }
    }
  }
}

async function read(request: Incoming, limitBytes: number) {
  const chunks: Buffer[] = []
  let size = 0
  // Closing the connection here would hide the error response from a client that is still sending.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length
    if (size > limitBytes) throw new HttpError("too_large", `The request is larger than ${limitBytes} bytes`)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
