// The files as they were given, each under the hash of its bytes.

import { createHash, randomUUID } from "node:crypto"
import { mkdir, readdir, rename, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"

export type Originals = ReturnType<typeof createOriginals>

export function createOriginals(directory: string) {
  const folder = join(directory, "originals")
  const pathOf = (hash: string) => join(folder, hash)
  let sweeping = Promise.resolve()

  return {
    pathOf,

    /** Whole or not at all, and on disk when it answers. */
    async store(bytes: Uint8Array) {
      // What has no document yet must not be swept away.
      await sweeping
      const hash = createHash("sha256").update(bytes).digest("hex")
      const draft = pathOf(randomUUID())
      await mkdir(folder, { recursive: true })
      try {
        await writeFile(draft, bytes, { flush: true })
        await rename(draft, pathOf(hash))
      } catch (error) {
        await rm(draft, { force: true })
        throw error
      }
      return hash
    },

    /** Removes what an interrupted upload has left. */
    sweep(kept: ReadonlySet<string>) {
      const remove = async () => {
        const names = await readdir(folder).catch(() => [])
        for (const name of names) if (!kept.has(name)) await rm(pathOf(name), { force: true })
      }
      sweeping = remove().catch((error: unknown) => console.error("Could not remove old uploads", error))
    }
  }
}
