import { createHash } from "node:crypto"

export const Hash = {
  /** A short name for a text of any length; the same on every computer, and fit for a file name. */
  fast: (text: string | Uint8Array) => createHash("sha1").update(text).digest("hex")
}
