import { chmod, copyFile, open } from "node:fs/promises"

/**
 * Copies a program and waits until it is on the disk, so that a power failure can't leave an incomplete file under the
 * final name.
 */
export async function copyProgram(from: string, to: string, mode: number) {
  await copyFile(from, to)
  if (process.platform !== "win32") await chmod(to, mode)
  await using file = await open(to, "r+")
  await file.sync()
}
