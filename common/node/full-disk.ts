import { statfsSync } from "node:fs"
import { constants } from "node:os"
import { dirname } from "node:path"

/** Whether a file could not be written because the disk is full, or the user's part of it, as on university computers. */
export function isDiskFullError(error: unknown) {
  if (!(error instanceof Error)) return false
  const { code, errno } = error as NodeJS.ErrnoException
  // Node has no name for an exhausted quota: the code is "Unknown system error -122".
  return code === "ENOSPC" || errno === -constants.errno.EDQUOT
}

/** Returns how much room there is beside a file. */
export function freeBytesBeside(file: string) {
  const { bavail, bsize } = statfsSync(dirname(file))
  return bavail * bsize
}
