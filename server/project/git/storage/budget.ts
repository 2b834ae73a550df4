// Limits what the earlier versions of the user's files take of the disk that holds the program's data.

import { statfs } from "node:fs/promises"

/** Whether these files may still be stored in the folder. Half of what is free there stays for other programs. */
export async function hasRoom(folder: string, files: Iterable<{ readonly size: number }>) {
  const { blocks, bavail, bsize } = await statfs(folder)
  const bytes = Array.from(files).reduce((sum, { size }) => sum + size, 0)
  // Some network drives report a size of 0.
  return blocks === 0 || bytes < (bavail * bsize) / 2
}
