import { nativeImage, type WebContents } from "electron"
import { withTimeout } from "#desktop/cloud/deadline.ts"

const MAX_ADDRESSES = 4
const MAX_BYTES = 1024 * 1024
const TIME_LIMIT_MS = 8000
const SIDE = 16
/** Formats that `nativeImage` can't decode, but the app's page can show. */
const DRAWABLE = /^image\/(x-icon|vnd\.microsoft\.icon|svg\+xml|webp|gif)$/

/** Returns the first available favicon as a data URL. */
export async function readFavicon(page: WebContents, addresses: string[], signal: AbortSignal) {
  for (const address of addresses.slice(0, MAX_ADDRESSES)) {
    if (signal.aborted || page.isDestroyed()) return undefined
    // Errors are ignored: many favicons are missing, and the panel then shows a default one.
    const favicon = await withTimeout(signal, TIME_LIMIT_MS, (limited) => fetchFavicon(page, address, limited)).catch(
      () => undefined
    )
    if (favicon) return favicon
  }
  return undefined
}

async function fetchFavicon(page: WebContents, address: string, signal: AbortSignal) {
  const url = new URL(address)
  if (!/^(https?|data):$/.test(url.protocol) || url.username || url.password) return undefined
  // `session.fetch` doesn't support data URLs.
  const response = await (url.protocol === "data:" ? fetch(url, { signal }) : page.session.fetch(url.href, { signal }))
  const bytes = await readBounded(response)
  if (!bytes) return undefined
  const image = nativeImage.createFromBuffer(bytes)
  if (!image.isEmpty()) return image.resize({ width: SIDE, height: SIDE }).toDataURL()
  const type = (response.headers.get("content-type") ?? "").split(";")[0]?.trim().toLowerCase() ?? ""
  return DRAWABLE.test(type) ? `data:${type};base64,${bytes.toString("base64")}` : undefined
}

async function readBounded({ ok, headers, body }: Response) {
  if (!ok || !body || Number(headers.get("content-length")) > MAX_BYTES) return undefined
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body) {
    size += chunk.length
    if (size > MAX_BYTES) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
