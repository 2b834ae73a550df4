import { isAbsolute, relative, sep } from "node:path"

/** Whether the path is the folder or lies below it. */
export function isInside(folder: string, path: string) {
  const way = relative(folder, path)
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
