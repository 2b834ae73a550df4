// Deletes the files of empty page stores. A store with content is never deleted, however old it is.

import { existsSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs"
import { join } from "node:path"
import { storeKind } from "#common/page-store/store-name.ts"
import { write } from "#desktop/shell/log/log.ts"

const MAX_EMPTY_BYTES = 128

/** Synchronous, so that no page can write between the check and the deletion. */
export function cleanupStoreFiles(folder: string) {
  const entries = existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : []
  const candidates = entries.filter((entry) => entry.isFile() && storeKind(entry.name)).map((entry) => entry.name)
  return { scanned: candidates.length, deleted: candidates.filter((name) => deleteStoreFileIfEmpty(folder, name)) }
}

function deleteStoreFileIfEmpty(folder: string, name: string) {
  const file = join(folder, name)
  try {
    const isEmpty = statSync(file).size <= MAX_EMPTY_BYTES && /^\s*(\{\s*\}\s*)?$/.test(readFileSync(file, "utf8"))
    if (isEmpty) rmSync(file, { force: true })
    return isEmpty
  } catch (error) {
    write("storage", "failed to clean a store up", { file, error }, "warn")
    return false
  }
}
