interface WatchedFiles {
  normalize: (path: string) => string
  refreshFile: (path: string) => void
  isDirLoaded: (path: string) => boolean
  refreshDir: (path: string) => void
}

/** Reads a changed file and its folder again, if they were loaded before. */
export function invalidateFromWatcher(change: { file: string; event: string }, files: WatchedFiles) {
  const path = files.normalize(change.file)
  if (!path || /^\.git[/\\]/.test(path)) return
  files.refreshFile(path)

  const directory = change.event === "change" ? path : path.replace(/[/\\]?[^/\\]*$/, "")
  if (files.isDirLoaded(directory)) files.refreshDir(directory)
}
