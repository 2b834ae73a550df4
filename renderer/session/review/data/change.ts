// One changed file of a review, and the rules that need no server.

import type { VcsFileDiff } from "#common/vcs.ts"
import { normalizePath } from "#renderer/review/panel/review-files.ts"

/** Its patch has a few lines of context. */
export interface Change extends Required<VcsFileDiff> {
  /** As version control names it: from the repository's root. `file` leads there from the session's directory. */
  readonly repositoryPath: string
}

interface Place {
  directory: string
  worktree: string
}

/** A file that is the same as `known` has it keeps its record, so that its diff is not drawn again. */
export function listChanges(diffs: readonly VcsFileDiff[], place: Place, known: readonly Change[]) {
  const before = new Map(known.map((change) => [change.file, change]))
  const changes = diffs.map(({ file, additions, deletions, patch = "", status = "modified" }): Change => {
    const change = {
      file: fromDirectory(place, file),
      repositoryPath: file,
      additions,
      deletions,
      patch,
      status
    }
    const old = before.get(change.file)
    // Without its lines nothing tells whether it has changed: a rewritten paragraph has the same counts.
    return old && old.patch === patch && !lacksLines(change) ? old : change
  })
  return [...new Map(changes.map((change) => [change.file, change])).values()]
}

/** Beyond its size limits the server lists a file without its lines. */
export const lacksLines = ({ patch, additions, deletions }: VcsFileDiff) =>
  additions + deletions > 0 && !/^@@ /m.test(patch ?? "")

/** The patch of a turn is empty for such a file. */
export const isBinary = ({ patch }: Change) => patch === "" || /^Binary files /m.test(patch)

/** The prompt, the file views and the trees all name files from the session's directory, which may lie deeper. */
function fromDirectory({ directory, worktree }: Place, file: string) {
  const [here, root] = [normalizePath(directory), normalizePath(worktree)]
  if (!root || !here.startsWith(`${root}/`)) return file
  const [from, to] = [here.slice(root.length + 1).split("/"), file.split("/")]
  let shared = 0
  while (shared < from.length && from[shared] === to[shared]) shared++
  return "../".repeat(from.length - shared) + to.slice(shared).join("/")
}
