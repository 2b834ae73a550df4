import { stat } from "node:fs/promises"
import { Path } from "#server/runtime/global.ts"

/**
 * Whether a folder is on the same disk as the server's data. Another disk may belong to another computer, whose clock can
 * be wrong, and on which others change files unnoticed.
 */
export async function isOnDataDisk(directory: string) {
  const [one, other] = await Promise.all([directory, Path.data].map((folder) => stat(folder).catch(() => undefined)))
  return one !== undefined && one.dev === other?.dev
}
