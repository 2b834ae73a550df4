import { isAbsolute, relative, sep } from "node:path"

/** Returns whether the path is the folder itself or inside it. */
export function isInside(folder: string, path: string) {
  const relativePath = relative(folder, path)
  return relativePath !== ".." && !relativePath.startsWith(`..${sep}`) && !isAbsolute(relativePath)
}
