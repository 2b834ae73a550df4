// The secret key of this installation, with which tokens and file addresses are signed.

import { createHmac, randomBytes, timingSafeEqual } from "node:crypto"
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"

export type Key = ReturnType<typeof openKey>

const KEY_BYTES = 32

/** Derives a key for each purpose, so that a signature for one is invalid for all others. */
export function openKey(directory: string) {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  chmodSync(directory, 0o700)
  const secret = readOrCreateSecret(join(directory, "key"))
  const sign = (purpose: string, content: string) =>
    createHmac("sha256", createHmac("sha256", secret).update(purpose).digest()).update(content).digest("base64url")

  function verify(purpose: string, content: string, signature: string) {
    const expected = Buffer.from(sign(purpose, content))
    const received = Buffer.from(signature)
    return expected.length === received.length && timingSafeEqual(expected, received)
  }

  return { sign, verify }
}

/** Replaces a damaged key. The user then has to sign in again, but no data is encrypted with it. */
function readOrCreateSecret(path: string) {
  const stored = existsSync(path) ? readFileSync(path) : undefined
  if (stored?.length === KEY_BYTES) return stored
  if (stored) {
    console.warn("The key was damaged and is replaced")
    // `writeFileSync` doesn't change the mode of an existing file.
    chmodSync(path, 0o600)
  }
  const secret = randomBytes(KEY_BYTES)
  writeFileSync(path, secret, { mode: 0o600, flush: true })
  return secret
}
