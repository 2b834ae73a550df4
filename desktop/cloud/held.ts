// Windows refuses to make, move or delete what another program looks into, as virus scanners do with every new file.

import { rename } from "node:fs/promises"
import { setTimeout as sleep } from "node:timers/promises"

const REFUSALS = new Set(["EACCES", "EBUSY", "ENOTEMPTY", "EPERM"])
const PAUSE_MS = 50

/** Whether the system may allow it a moment later. */
export const isHeld = (error: unknown) =>
  process.platform === "win32" && REFUSALS.has((error as NodeJS.ErrnoException).code ?? "")

/** Node's `rename`, with two seconds of patience. */
export async function move(from: string, to: string, retries = 40): Promise<void> {
  try {
    await rename(from, to)
  } catch (error) {
    if (!isHeld(error) || retries === 0) throw error
    await sleep(PAUSE_MS)
    await move(from, to, retries - 1)
  }
}
