// Writes files that only their owner can read. They are replaced atomically, so readers never see a partial file.

import { chmodSync, mkdirSync } from "node:fs"
import { rm, writeFile } from "node:fs/promises"
import { move } from "#common/node/file-in-use.ts"

export function makePrivateDirectory(directory: string) {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  try {
    chmodSync(directory, 0o700)
  } catch {
    // Some file systems don't support modes.
  }
}

/** Not safe for concurrent writers: the caller must hold the directory's lock. */
export async function writePrivateJson(file: string, value: unknown) {
  const draft = `${file}.tmp`
  // Removes a draft that was left by a crash, because it would keep its old mode.
  await rm(draft, { force: true })
  await writeFile(draft, JSON.stringify(value), { mode: 0o600, flag: "wx", flush: true })
  await move(draft, file)
}

export const errorCode = (error: unknown) => (error instanceof Error && "code" in error ? error.code : undefined)
