// The secret of this installation, from which every signature is made.

import { createHmac, randomBytes, timingSafeEqual } from "node:crypto"
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"

export type Key = ReturnType<typeof openKey>

const KEY_BYTES = 32

/** Each purpose has a key of its own, so that no signature is good for anything else. */
export function openKey(directory: string) {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  chmodSync(directory, 0o700)
  const secret = readOrMake(join(directory, "key"))
  const sign = (purpose: string, content: string) =>
    createHmac("sha256", createHmac("sha256", secret).update(purpose).digest()).update(content).digest("base64url")

  function verify(purpose: string, content: string, signature: string) {
    const [expected, given] = [Buffer.from(sign(purpose, content)), Buffer.from(signature)]
    return expected.length === given.length && timingSafeEqual(expected, given)
  }

  return { sign, verify }
}

/** A new key costs one click on the start button; no data is encrypted with it. */
function readOrMake(path: string) {
  const kept = existsSync(path) ? readFileSync(path) : undefined
  if (kept?.length === KEY_BYTES) return kept
  if (kept) {
    console.warn("The key was damaged and is replaced")
    // A file that exists would keep its own mode.
    chmodSync(path, 0o600)
  }
  const secret = randomBytes(KEY_BYTES)
  writeFileSync(path, secret, { mode: 0o600, flush: true })
  return secret
}
