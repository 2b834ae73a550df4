import { lstat, readdir } from "node:fs/promises"
import { basename, dirname, join } from "node:path"

/** macOS puts a narrow blank into the names of screenshots, and some programs store an accent as a character of its own. */
const lookOf = (name: string) => name.normalize().replace(/\p{Zs}/gu, " ")

/**
 * Returns the path of the file or folder that looks the same, if there is none at the path itself. Models write usual
 * blanks and accents, whatever they have read.
 */
export async function findLookalike(path: string): Promise<string> {
  const folder = dirname(path)
  if (folder === path || (await lstat(path).catch(() => undefined)) !== undefined) return path
  const existingFolder = await findLookalike(folder)
  const names = await readdir(existingFolder).catch(() => [])
  const [name, another] = names.filter((name) => lookOf(name) === lookOf(basename(path)))
  return join(existingFolder, name === undefined || another !== undefined ? basename(path) : name)
}
