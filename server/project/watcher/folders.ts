// Watches folders, and reports the changes of their files at once: the watcher of whole trees collects them for a while.

import { type FSWatcher, watch } from "node:fs"
import { dirname, join } from "node:path"
import { setImmediate as nextTurn } from "node:timers/promises"
import { Effect } from "effect"
import type { Change } from "#server/project/watcher/tree.ts"
import { toPath } from "#server/runtime/file/name-bytes.ts"

/** Runs until it is interrupted. The folders must be in the root, or the root itself. */
export const watchFolders = (root: string, folders: readonly string[], report: (change: Change) => void) =>
  Effect.acquireUseRelease(
    Effect.promise(() => startWatchers(root, folders, report)),
    () => Effect.never,
    (watchers) => Effect.sync(() => watchers.forEach((watcher) => watcher.close()))
  )

/** Other work of the server goes on after this time. */
const sliceMs = 5

async function startWatchers(root: string, folders: readonly string[], report: (change: Change) => void) {
  // Linux has no watch of a whole tree. On Windows, a folder that is watched keeps those around it from being renamed.
  if (process.platform !== "linux") {
    const wanted = new Set(folders)
    return tryWatch(root, true, (file) => wanted.has(dirname(file)) && report({ file, event: "change" }))
  }
  const watchers: FSWatcher[] = []
  let sliceEnd = performance.now() + sliceMs
  for (const folder of folders) {
    watchers.push(...tryWatch(folder, false, (file) => report({ file, event: "change" })))
    if (performance.now() < sliceEnd) continue
    await nextTurn()
    sliceEnd = performance.now() + sliceMs
  }
  return watchers
}

function tryWatch(folder: string, recursive: boolean, onChange: (file: string) => void) {
  try {
    const watcher = watch(toPath(folder), { persistent: false, recursive }, (_, name) => {
      if (name !== null) onChange(join(folder, name))
    })
    return [watcher.on("error", () => watcher.close())]
  } catch {
    // The folder is gone, or the system can't watch more of them.
    return []
  }
}
