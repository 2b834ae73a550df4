// Stores the uploaded files, named by the hash of their content.

import { createHash, randomUUID } from "node:crypto"
import { mkdir, readdir, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { setImmediate } from "node:timers/promises"
import { move } from "#common/file-in-use.ts"

export type Originals = ReturnType<typeof createOriginals>

export function createOriginals(directory: string, knownHashes: () => ReadonlySet<string>) {
  const folder = join(directory, "originals")
  const pathOf = (hash: string) => join(folder, hash)

  // Runs after the start, which must succeed even if the database can't be opened.
  const sweepDone = setImmediate()
    .then(sweep)
    .catch((error: unknown) => console.error("Could not remove old uploads", error))

  /** Removes files without a document, left by interrupted uploads and replaced documents. */
  async function sweep() {
    const names = await readdir(folder).catch(() => [])
    if (names.length === 0) return
    const known = knownHashes()
    for (const name of names) if (!known.has(name)) await rm(pathOf(name), { force: true })
  }

  return {
    pathOf,

    remove: (hash: string) => rm(pathOf(hash), { force: true }),

    /** Writes the file atomically, and resolves once it is on disk. */
    async store(bytes: Uint8Array) {
      // The sweep would remove the new file, which has no document yet.
      await sweepDone
      const hash = createHash("sha256").update(bytes).digest("hex")
      const draft = pathOf(randomUUID())
      await mkdir(folder, { recursive: true })
      try {
        await writeFile(draft, bytes, { flush: true })
        await move(draft, pathOf(hash))
      } catch (error) {
        await rm(draft, { force: true })
        throw error
      }
      return hash
    }
  }
}
