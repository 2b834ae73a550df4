// Applies a patch to a working tree, completely or not at all, even if other programs write there meanwhile.

import { copyFileSync, lstatSync, mkdirSync, readlinkSync, symlinkSync } from "node:fs"
import { dirname, join } from "node:path"
import { Effect } from "effect"
import { moveSync, removeSync } from "#common/node/file-in-use.ts"
import { contentOf, isNameTaken, makeBackup, removeEmptyFolders } from "#server/project/git/backup-folder.ts"
import { parseCounts, splitGitPatch } from "#server/project/git/diff.ts"
import { restoreLineFeeds } from "#server/project/git/line-ends.ts"
import { parentFoldersOf, pathOf, resolvePath } from "#server/project/git/name.ts"
import { GitError, gitOutput } from "#server/project/git/run.ts"
import { deleteScratchFolder } from "#server/project/git/scratch-folder.ts"
import { temporaryName } from "#server/runtime/file/temporary-name.ts"

/**
 * Git deletes old files before it knows whether the new ones fit on the disk. So it patches copies, and these replace
 * the originals only when all of them are written.
 */
export const patchFiles = Effect.fnUntraced(function* (worktree: string, changes: string) {
  const gitOptions = { cwd: worktree, stdin: changes }
  // A renamed file is listed with its new name, and in reverse with its old one.
  const listings = yield* Effect.forEach([[], ["--reverse"]], (direction) =>
    gitOutput(["apply", ...direction, "--numstat", "-z", "-"], gitOptions)
  )
  const names = [...new Set(listings.flatMap((listing) => [...parseCounts(listing).keys()]))]
  const gitDirectory = resolvePath(worktree, (yield* gitOutput(["rev-parse", "--git-dir"], gitOptions)).toString())

  const copies = yield* Effect.acquireRelease(
    Effect.sync(() => join(worktree, `${temporaryName()}-patched`)),
    deleteScratchFolder
  )
  const before = yield* Effect.try({
    try: () => {
      mkdirSync(copies)
      // The .gitattributes of the parent folders decide how git converts a file.
      const attributes = names.flatMap((name) => ["", ...parentFoldersOf(name).map((folder) => `${folder}/`)])
      for (const folder of new Set(attributes)) copyWithParents(worktree, `${folder}.gitattributes`, copies)
      for (const name of names) copyWithParents(worktree, name, copies)
      return new Map(names.map((name) => [name, contentOf(copies, name)]))
    },
    catch: toGitError
  })
  const environment = { GIT_DIR: gitDirectory, GIT_WORK_TREE: copies }
  yield* gitOutput(["apply", "--whitespace=nowarn", "-"], { cwd: copies, stdin: changes, environment })
  yield* Effect.try({
    try: () => {
      for (const chunk of splitGitPatch({ bytes: Buffer.from(changes), truncated: false })) {
        restoreLineFeeds(worktree, copies, chunk)
      }
    },
    catch: toGitError
  })

  const backup = makeBackup(worktree)
  const moveOriginal = (name: string) => {
    if (!backup.moveAside(name, before.get(name))) throw new Error(`${name} was written to meanwhile`)
  }
  const deleted = names.filter((name) => contentOf(copies, name) === "")
  const written = names.filter((name) => !deleted.includes(name))
  const placed: string[] = []
  const exchange = Effect.try({
    try: () => {
      deleted.forEach(moveOriginal)
      // A new file may have the name of a deleted folder.
      removeEmptyFolders(worktree, deleted)
      written.forEach(moveOriginal)
      for (const name of written) {
        mkdirSync(pathOf(worktree, dirname(name)), { recursive: true })
        if (isNameTaken(worktree, name)) throw new Error(`${name} already exists`)
        moveSync(pathOf(copies, name), pathOf(worktree, name))
        placed.push(name)
      }
    },
    catch: toGitError
  })
  const undo = Effect.promise(async () => {
    for (const name of placed) removeSync(pathOf(worktree, name))
    removeEmptyFolders(worktree, written)
    for (const name of backup.movedFiles.keys()) await backup.putBack(name)
  })
  yield* Effect.tapError(exchange, () => Effect.andThen(undo, backup.deleteMoved))
  yield* backup.deleteMoved
}, Effect.scoped)

const toGitError = (cause: unknown) =>
  new GitError({ message: cause instanceof Error ? cause.message : "Failed to write the files", cause })

/**
 * Copies a file and creates its parent folders. Stops at a parent that is a file or a link: git has to see it and
 * refuse, and nothing may be written through a link.
 */
function copyWithParents(worktree: string, name: string, copies: string) {
  for (const part of [...parentFoldersOf(name), name]) {
    const from = pathOf(worktree, part)
    const to = pathOf(copies, part)
    const found = lstatSync(from, { throwIfNoEntry: false })
    if (found === undefined) return
    if (found.isDirectory()) mkdirSync(to, { recursive: true })
    else if (isNameTaken(copies, part)) return
    else if (found.isSymbolicLink()) return symlinkSync(readlinkSync(from, "buffer"), to)
    else return copyFileSync(from, to)
  }
}
