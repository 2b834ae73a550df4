interface WatchedFiles {
  normalize: (path: string) => string
  refreshFile: (path: string) => void
  isDirLoaded: (path: string) => boolean
  refreshDir: (path: string) => void
}

/** Reads again what a change on disk has made stale, and nothing that nobody has looked at. */
export function invalidateFromWatcher(change: { file: string; event: string }, files: WatchedFiles) {
  const path = files.normalize(change.file)
  if (!path || /^\.git[/\\]/.test(path)) return
  files.refreshFile(path)

  const directory = change.event === "change" ? path : path.replace(/[/\\]?[^/\\]*$/, "")
  if (files.isDirLoaded(directory)) files.refreshDir(directory)
}
