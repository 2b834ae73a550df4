import { createHash } from "node:crypto"

export const Hash = {
  /** Returns a SHA-1 hash in hex, which is also used in file names. */
  fast: (text: string | Uint8Array) => createHash("sha1").update(text).digest("hex")
}
