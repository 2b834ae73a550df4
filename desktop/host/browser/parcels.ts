// Large bytes that a page hands to the main process. They come over HTTP, as the protocol carries nothing but text.

import { randomUUID } from "node:crypto"
import type { IncomingMessage } from "node:http"
import { buffer } from "node:stream/consumers"

/** Only the bridge's own world knows it. */
export const parcelPath = `/${randomUUID()}/`

const parcels = new Map<string, Uint8Array>()

/** Undefined when the request is none of these. */
export async function receiveParcel(request: IncomingMessage) {
  const { url = "", method } = request
  if (method !== "POST" || !url.startsWith(parcelPath)) return undefined
  parcels.set(url.slice(parcelPath.length), new Uint8Array(await buffer(request)))
  return new Response()
}

export function takeParcel(name: string) {
  const bytes = parcels.get(name)
  parcels.delete(name)
  return bytes
}
