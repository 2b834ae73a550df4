// Files that only their owner may read, and that a reader never sees half written.

import { chmodSync, mkdirSync } from "node:fs"
import { rm, writeFile } from "node:fs/promises"
import { move } from "#common/held.ts"

export function makePrivateDirectory(directory: string) {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  try {
    chmodSync(directory, 0o700)
  } catch {
    // Some file systems have no modes.
  }
}

/** For one writer at a time: the caller holds the directory's lock. */
export async function writePrivateJson(file: string, value: unknown) {
  const draft = `${file}.tmp`
  // A draft that a crash left would keep its own mode.
  await rm(draft, { force: true })
  await writeFile(draft, JSON.stringify(value), { mode: 0o600, flag: "wx", flush: true })
  await move(draft, file)
}

export const errorCode = (error: unknown) => (error instanceof Error && "code" in error ? error.code : undefined)
