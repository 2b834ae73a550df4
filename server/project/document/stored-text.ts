// Stores the texts of documents and attachments, which later conversations take for what the user's files say. They lie
// where commands of the agent may write, so a hash that lies elsewhere tells whether one has been changed.

import { readFile, utimes } from "node:fs/promises"
import { basename, join } from "node:path"
import { Effect } from "effect"
import type { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"

/** The file that holds the hash of a stored text. */
export const hashFileOf = (path: string) => join(Path.data, "text-hashes", basename(path))

export const storeText = Effect.fnUntraced(function* (fs: FSUtil["Service"], path: string, text: string | Uint8Array) {
  yield* fs.writeWithDirs(path, text, { mode: 0o600 })
  yield* fs.writeWithDirs(hashFileOf(path), Hash.fast(text), { mode: 0o600 })
})

/** Whether the text is there as it was stored. Marks it as used, so that it isn't deleted during the turn. */
export const isStored = (path: string) =>
  Effect.promise(async () => {
    try {
      const [text, hash] = await Promise.all([readFile(path), readFile(hashFileOf(path), "utf8")])
      if (Hash.fast(text) !== hash) return false
      await utimes(path, new Date(), new Date())
      return true
    } catch {
      return false
    }
  })
