// Checks which files a patch has copied to another working tree completely. An original is deleted only if its copy has
// the same bytes.

import { copyFileSync, rmSync } from "node:fs"
import { dirname, join } from "node:path"
import { Effect } from "effect"
import { moveSync } from "#common/node/file-in-use.ts"
import { contentOf, isFile, isNameTaken, makeBackup, removeEmptyFolders } from "#server/project/git/backup-folder.ts"
import { fileFromPatchChunk, onlyRealChanges, plainDiff, splitGitPatch } from "#server/project/git/diff.ts"
import { hasOnlyLineFeeds, keepLineFeeds } from "#server/project/git/line-ends.ts"
import { joinNames, pathOf, splitNames } from "#server/project/git/name.ts"
import { canHash, hashFiles } from "#server/project/git/objects.ts"
import { type GitError, gitOutput, runGit } from "#server/project/git/run.ts"
import { flushToDisk } from "#server/runtime/file/flush-to-disk.ts"
import { temporaryName } from "#server/runtime/file/temporary-name.ts"

/** Maps each file of a patch to its content id if the copy was complete, or else to undefined. */
type CopiedFiles = ReadonlyMap<string, string | undefined>

/**
 * Compares the files of a patch with their copies. Git may convert line ends and apply filters on the way: if git
 * considers two files equal, the copy is replaced with the exact bytes.
 */
export const confirmCopies = Effect.fnUntraced(function* (from: string, to: string, changes: string) {
  const copied = new Map<string, string | undefined>()
  const differing = new Map<string, { readonly copy: string; readonly captured: string | undefined }>()
  for (const patch of splitGitPatch({ bytes: Buffer.from(changes), truncated: false })) {
    const name = fileFromPatchChunk(patch)
    if (name === undefined) continue
    const original = contentOf(from, name)
    const copy = contentOf(to, name)
    copied.set(name, original === copy ? original : undefined)
    if (original === copy || !isFile(original) || !isFile(copy) || !canHash(name)) continue
    differing.set(name, { copy, captured: /^index \w+\.\.(\w+)/m.exec(patch.toString("latin1"))?.[1] })
  }

  const names = [...differing.keys()]
  const [ids, copyIDs] = yield* Effect.all([hashFiles(from, names), hashFiles(to, names)], { concurrency: 2 })
  for (const [name, { copy, captured }] of differing) {
    const original = contentOf(from, name)
    // If git's ids differ, the other working tree had its own version of the file. The copy is complete if the original
    // is unchanged since its patch was made.
    const isSame = ids.get(name) === copyIDs.get(name)
    const isComplete = isSame
      ? replaceCopy(from, to, name, copy) && original === contentOf(to, name)
      : original === captured
    if (isComplete) copied.set(name, original)
  }
  const files = [...copied].flatMap(([name, content]) => (isFile(content) ? name : []))
  yield* Effect.forEach(files, (name) => Effect.promise(() => flushToDisk(pathOf(to, name))), { concurrency: 16 })
  return copied as CopiedFiles
})

/**
 * Resets the originals of completely copied files to the state of the index. Returns the names of the files that stay:
 * those without a complete copy, and those that were changed since.
 */
export const removeOriginals = Effect.fnUntraced(function* (
  worktree: string,
  scope: string,
  copied: CopiedFiles
): Effect.fn.Return<readonly string[], GitError> {
  const gitOptions = { cwd: worktree }
  const list = (args: readonly string[]) =>
    Effect.map(gitOutput([...args, "-z", "--", scope], { ...gitOptions, config: onlyRealChanges }), (output) =>
      splitNames(output).filter((name) => copied.has(name))
    )
  // Files that git was told to ignore are not in the patch either.
  const listPending = Effect.all([
    list([...plainDiff, "--name-only"]),
    list(["ls-files", "--others", "--exclude-standard"])
  ])

  const [changed, untracked] = yield* listPending
  const backup = makeBackup(worktree)
  const moveAsideIfCopied = (name: string) => backup.moveAside(name, copied.get(name))
  removeEmptyFolders(worktree, untracked.filter(moveAsideIfCopied))
  const withLineFeeds = new Set(changed.filter((name) => hasOnlyLineFeeds(worktree, name)))
  const restored = changed.filter(moveAsideIfCopied)
  for (const [isKept, config] of [
    [true, keepLineFeeds],
    [false, []]
  ] as const) {
    const stdin = joinNames(restored.filter((name) => withLineFeeds.has(name) === isKept))
    // Without "--force", git doesn't overwrite existing files.
    const restore = runGit(["checkout-index", "--quiet", "-z", "--stdin"], { ...gitOptions, config, stdin })
    yield* Effect.ignore(restore, { log: "Warn" })
  }
  const gone = restored.filter((name) => backup.movedFiles.has(name) && !isNameTaken(worktree, name))
  for (const name of gone) yield* Effect.promise(() => backup.putBack(name))
  const putBackNames = yield* backup.deleteMoved
  return [...new Set([...putBackNames, ...(yield* listPending).flat()])]
})

/** Replaces the copy that git has written with the original's bytes, unless the copy was changed since. */
function replaceCopy(from: string, to: string, name: string, copy: string | undefined) {
  const temporary = pathOf(to, join(dirname(name), temporaryName()))
  try {
    copyFileSync(pathOf(from, name), temporary)
    if (contentOf(to, name) !== copy) return false
    moveSync(temporary, pathOf(to, name))
    return true
  } catch {
    return false
  } finally {
    rmSync(temporary, { force: true })
  }
}
