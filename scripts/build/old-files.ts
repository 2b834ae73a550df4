// Removes what earlier builds have left in a folder, instead of emptying it before each build.

import { readdirSync, rmSync, statSync, utimesSync } from "node:fs"
import { join } from "node:path"

/**
 * Call this after a build. The files of the build before it stay until the next one, because an app that is running may
 * load them later. They are marked with the time 0.
 */
export function removeOldFiles(folder: string, buildStarted: number) {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const file = join(entry.parentPath, entry.name)
    const { mtimeMs } = statSync(file)
    if (mtimeMs === 0) rmSync(file)
    else if (mtimeMs < buildStarted) utimesSync(file, 0, 0)
  }
}
