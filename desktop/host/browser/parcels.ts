// Transfers large binary data between a page and the main process. It uses HTTP, because the DevTools protocol only
// transfers text.

import { randomUUID } from "node:crypto"
import type { IncomingMessage } from "node:http"
import { buffer } from "node:stream/consumers"

/** The path is secret, and only known in the isolated world of the bridge. */
export const parcelPath = `/${randomUUID()}/`

const parcels = new Map<string, Uint8Array<ArrayBuffer>>()

/** A page may be closed before it fetches its data. */
const FETCH_LIMIT_MS = 5 * 60_000

/** Returns undefined if the request isn't for a parcel. */
export async function answerParcelRequest(request: IncomingMessage) {
  const { url = "", method } = request
  if (!url.startsWith(parcelPath)) return undefined
  const name = url.slice(parcelPath.length)
  if (method === "GET") return new Response(takeParcel(name), { headers: { "cache-control": "no-store" } })
  storeParcel(new Uint8Array(await buffer(request)), name)
  return new Response()
}

/** Returns the name under which the bytes can be fetched once. */
export function storeParcel(bytes: Uint8Array<ArrayBuffer>, name: string = randomUUID()) {
  parcels.set(name, bytes)
  setTimeout(() => parcels.delete(name), FETCH_LIMIT_MS).unref()
  return name
}

export function takeParcel(name: string) {
  const bytes = parcels.get(name)
  parcels.delete(name)
  return bytes
}
