// Files that only their owner may read, and that a reader never sees half written.

import { chmodSync, mkdirSync } from "node:fs"
import { rename, rm, writeFile } from "node:fs/promises"
import { setTimeout as sleep } from "node:timers/promises"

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
  await replace(draft, file)
}

export const errorCode = (error: unknown) => (error instanceof Error && "code" in error ? error.code : undefined)

/** Windows refuses for as long as a reader has the old file open. */
async function replace(draft: string, file: string, retries = 20): Promise<void> {
  try {
    await rename(draft, file)
  } catch (error) {
    if (process.platform !== "win32" || errorCode(error) !== "EPERM" || retries === 0) throw error
    await sleep(25)
    await replace(draft, file, retries - 1)
  }
}
