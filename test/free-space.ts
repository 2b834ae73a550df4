// Makes the disk look fuller than it is.

import fs from "node:fs/promises"
import { syncBuiltinESMExports } from "node:module"

const { statfs } = fs

/** Call it without a number to see the real disk again. */
export function showFreeBytes(free?: number) {
  const disk = { blocks: 1, bsize: 1, bavail: free }
  fs.statfs = free === undefined ? statfs : ((() => Promise.resolve(disk)) as unknown as typeof statfs)
  syncBuiltinESMExports()
}
