// Large bytes between a page and the main process. They go over HTTP, as the protocol carries nothing but text.

import { randomUUID } from "node:crypto"
import type { IncomingMessage } from "node:http"
import { buffer } from "node:stream/consumers"

/** Only the bridge's own world knows it. */
export const parcelPath = `/${randomUUID()}/`

const parcels = new Map<string, Uint8Array<ArrayBuffer>>()

/** A page that has gone meanwhile never fetches its own. */
const FETCH_LIMIT_MS = 5 * 60_000

/** Undefined when the request is none of these. */
export async function exchangeParcel(request: IncomingMessage) {
  const { url = "", method } = request
  if (!url.startsWith(parcelPath)) return undefined
  const name = url.slice(parcelPath.length)
  if (method === "GET") return new Response(takeParcel(name), { headers: { "cache-control": "no-store" } })
  parcels.set(name, new Uint8Array(await buffer(request)))
  return new Response()
}

/** Answers the name under which a page fetches it, once. */
export function leaveParcel(bytes: Uint8Array<ArrayBuffer>) {
  const name = randomUUID()
  parcels.set(name, bytes)
  setTimeout(() => parcels.delete(name), FETCH_LIMIT_MS).unref()
  return name
}

export function takeParcel(name: string) {
  const bytes = parcels.get(name)
  parcels.delete(name)
  return bytes
}
