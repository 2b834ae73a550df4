// Fetches from the publishers of language servers. What can't be checked against a published digest is never run.

import { createHash } from "node:crypto"
import { createWriteStream } from "node:fs"
import { pipeline } from "node:stream/promises"
import { isLoopback } from "#server/runtime/loopback.ts"
import { send } from "#server/runtime/send.ts"

/** Follows redirects itself, so that none leads to a connection on which the answer could be changed. */
const get = async (address: string, signal: AbortSignal, redirects = 0): Promise<Response> => {
  const { protocol, hostname } = new URL(address)
  if (protocol !== "https:" && !isLoopback(hostname)) throw new Error(`${address} is no HTTPS address`)
  const response = await send(address, { signal, redirect: "manual" })
  if (response.ok) return response
  await response.body?.cancel()
  const next = response.headers.get("location")
  if (next === null || redirects === 10) throw new Error(`${address} answered ${response.status}`)
  return get(new URL(next, address).href, signal, redirects + 1)
}

export const fetchText = async (address: string, signal: AbortSignal) => (await get(address, signal)).text()

export const download = async (address: string, sha256: string, file: string, signal: AbortSignal) => {
  const hash = createHash("sha256")
  const { body } = await get(address, signal)
  async function* hashed() {
    for await (const chunk of body ?? []) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(hashed, createWriteStream(file), { signal })
  if (hash.digest("hex") !== sha256.toLowerCase()) throw new Error(`${address} does not match its published digest`)
}
