/*
 * Keeps the view state of files in persisted storage, one record per session with an entry for
 * each path. Callers read an entry with get. Both change and setSelectedLines write through the
 * same merge, so a new scroll position leaves the selected lines in place, and each write also
 * limits the number of entries.
 */
import { base64Encode } from "#renderer/platform/base64.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import type { SessionPlace } from "#renderer/state/directory/session-cache.ts"
import { equalSelectedLines, normalizeSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"
import { legacyKey } from "#renderer/state/layout/session/prune.ts"

const MAX_VIEW_FILES = 500

interface FileView {
  scrollTop?: number
  scrollLeft?: number
  selectedLines?: SelectedLineRange | null
}

/** Stores the scroll position and selected lines of each file, for one session. */
export function createViewSession({ scope, directory, sessionID }: SessionPlace) {
  const legacy = [legacyKey(base64Encode(directory), "file", sessionID)]
  const [stored, update, ready] = persisted<{ file: Record<string, FileView> }>(
    Persist.serverScoped(scope, directory, sessionID, "file-view", legacy),
    { file: {} }
  )

  function change(path: string, changes: FileView) {
    update(({ file }) => {
      if (Object.hasOwn(file, path)) Object.assign(file[path] ?? {}, changes)
      else file[path] = { ...changes }
      // Leaves out the changed path, so it can't be deleted here. With 500 others, slice(0, -499)
      // returns the first one, and 499 others plus this file remain.
      const others = Object.keys(file).filter((other) => other !== path)
      for (const oldest of others.slice(0, 1 - MAX_VIEW_FILES)) delete file[oldest]
    })
  }

  function setSelectedLines(path: string, range: SelectedLineRange | null | undefined) {
    // A missing range is stored as null.
    const selectedLines = range ? normalizeSelectedLines(range) : null
    if (!equalSelectedLines(stored.file[path]?.selectedLines, selectedLines)) change(path, { selectedLines })
  }

  return { ready, get: (path: string): Readonly<FileView> | undefined => stored.file[path], change, setSelectedLines }
}
