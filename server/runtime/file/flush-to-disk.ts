import { open } from "node:fs/promises"

/** Without this, a power cut can leave a file empty that was written shortly before. Some drives don't support it. */
export async function flushToDisk(path: string | Buffer) {
  try {
    await using file = await open(path, "r+")
    await file.datasync()
  } catch {}
}
