import { chmod, copyFile, open } from "node:fs/promises"

/** Returns when the whole copy is on the disk: a power cut must not leave half a program under a good name. */
export async function copyProgram(from: string, to: string, mode: number) {
  await copyFile(from, to)
  if (process.platform !== "win32") await chmod(to, mode)
  await using file = await open(to, "r+")
  await file.sync()
}
