// The record of a changed file in a review.

import type { VcsFileDiff } from "#common/records/vcs.ts"
import { normalizePath } from "#renderer/content/review/panel/review-files.ts"

/** The patch contains only a few lines of context. */
export interface Change extends Required<VcsFileDiff> {
  /** The path from the root of the repository. `file` is the path from the session's directory. */
  readonly repositoryPath: string
}

interface Directories {
  directory: string
  worktree: string
}

/**
 * Reuses the records of unchanged files from `known`, so that their diffs aren't rendered again. Files that the user is
 * commenting on also keep theirs, because the editor would disappear with its line.
 */
export function listChanges(
  diffs: readonly VcsFileDiff[],
  directories: Directories,
  known: readonly Change[],
  isCommented: (file: string) => boolean = () => false
) {
  const knownByFile = new Map(known.map((change) => [change.file, change]))
  const changes = diffs.map(({ file, additions, deletions, patch = "", status = "modified" }): Change => {
    const change = {
      file: toSessionPath(directories, file),
      repositoryPath: file,
      additions,
      deletions,
      patch,
      status
    }
    const previous = knownByFile.get(change.file)
    // Without the lines it is unknown whether a file has changed, because a rewritten paragraph has the same counts.
    return previous && previous.patch === patch && !lacksLines(change) ? previous : change
  })
  const commentedChanges = known.filter(({ file }) => isCommented(file))
  return [...new Map([...changes, ...commentedChanges].map((change) => [change.file, change])).values()]
}

/** Whether the server has listed the file without its lines, which it does above its size limits. */
export const lacksLines = ({ patch, additions, deletions }: VcsFileDiff) =>
  additions + deletions > 0 && !/^@@ /m.test(patch ?? "")

/** A binary file has an empty patch in the changes of a turn. */
export const isBinary = ({ patch }: Change) => patch === "" || /^Binary files /m.test(patch)

/** Converts a path from the repository's root to one from the session's directory, which the rest of the page uses. */
export function toSessionPath({ directory, worktree }: Directories, file: string) {
  const sessionDirectory = normalizePath(directory)
  const root = normalizePath(worktree)
  if (!root || !sessionDirectory.startsWith(`${root}/`)) return file
  const from = sessionDirectory.slice(root.length + 1).split("/")
  const to = file.split("/")
  let sharedCount = 0
  while (sharedCount < from.length && from[sharedCount] === to[sharedCount]) sharedCount++
  return "../".repeat(from.length - sharedCount) + to.slice(sharedCount).join("/")
}
