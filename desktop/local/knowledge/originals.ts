// The files as they were given, each under the hash of its bytes.

import { createHash, randomUUID } from "node:crypto"
import { mkdir, readdir, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { setImmediate } from "node:timers/promises"
import { move } from "#common/held.ts"

export type Originals = ReturnType<typeof createOriginals>

export function createOriginals(directory: string, knownHashes: () => ReadonlySet<string>) {
  const folder = join(directory, "originals")
  const pathOf = (hash: string) => join(folder, hash)

  // Once the process is up. A database that can't be opened must not keep it from starting.
  const swept = setImmediate()
    .then(sweep)
    .catch((error: unknown) => console.error("Could not remove old uploads", error))

  /** Removes what interrupted uploads and replaced documents have left. */
  async function sweep() {
    const names = await readdir(folder).catch(() => [])
    if (names.length === 0) return
    const known = knownHashes()
    for (const name of names) if (!known.has(name)) await rm(pathOf(name), { force: true })
  }

  return {
    pathOf,

    remove: (hash: string) => rm(pathOf(hash), { force: true }),

    /** Whole or not at all, and on disk when it answers. */
    async store(bytes: Uint8Array) {
      // What has no document yet must not be swept away.
      await swept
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
