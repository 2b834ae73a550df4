// Fetches from the publishers of language servers. What can't be checked against a published digest is never run.

import { createHash } from "node:crypto"
import { createWriteStream } from "node:fs"
import { pipeline } from "node:stream/promises"
import { secureFetch } from "#server/runtime/secure-fetch.ts"

export const fetchText = async (address: string, signal: AbortSignal) => (await secureFetch(address, signal)).text()

export async function download(address: string, sha256: string, file: string, signal: AbortSignal) {
  const hash = createHash("sha256")
  const { body } = await secureFetch(address, signal)
  async function* hashed() {
    for await (const chunk of body ?? []) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(hashed, createWriteStream(file), { signal })
  if (hash.digest("hex") !== sha256.toLowerCase()) throw new Error(`${address} does not match its published digest`)
}
