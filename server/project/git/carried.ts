// What a patch has carried to another working tree. An original is given up only for a copy that holds every byte of it.

import { copyFileSync, rmSync } from "node:fs"
import { open } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Effect } from "effect"
import { moveSync } from "#common/held.ts"
import { contentOf, isTaken, makeAside, removeEmptyFolders } from "#server/project/git/aside.ts"
import { fileFromPatchChunk, onlyRealChanges, plainDiff, splitGitPatch } from "#server/project/git/diff.ts"
import { encodeName, joinNames, pathOf, splitNames } from "#server/project/git/name.ts"
import { type GitError, gitOutput, runGit } from "#server/project/git/run.ts"
import { temporaryName } from "#server/runtime/file/replace.ts"

/** The files of a patch, and what an original held when its copy was found to be whole; nothing for all others. */
type Carried = ReadonlyMap<string, string | undefined>

/**
 * Compares the files of a patch with their copies. Git converts line ends and filters contents on the way; a copy that is
 * the same to git is made the same byte for byte.
 */
export const confirmCopies = Effect.fnUntraced(function* (from: string, to: string, changes: string) {
  const carried = new Map<string, string | undefined>()
  const unlike = new Map<string, { readonly copy: string; readonly captured: string | undefined }>()
  for (const patch of splitGitPatch({ bytes: Buffer.from(changes), truncated: false })) {
    const name = fileFromPatchChunk(patch)
    if (name === undefined) continue
    const [original, copy] = [contentOf(from, name), contentOf(to, name)]
    carried.set(name, original === copy ? original : undefined)
    // Git reads one name a line below, and takes a quoted one for an escaped one.
    if (original === copy || !isFile(original) || !isFile(copy) || /^"|\n/.test(name)) continue
    unlike.set(name, { copy, captured: /^index \w+\.\.(\w+)/m.exec(patch.toString("latin1"))?.[1] })
  }

  const stdin = encodeName([...unlike.keys()].map((name) => `${name}\n`).join(""))
  const idsIn = (cwd: string) =>
    Effect.map(gitOutput(["hash-object", "--stdin-paths"], { cwd, stdin }), (ids) => ids.toString().split("\n"))
  const [ids, copyIDs] = yield* Effect.all([idsIn(from), idsIn(to)], { concurrency: 2 })
  for (const [index, [name, { copy, captured }]] of [...unlike].entries()) {
    const original = contentOf(from, name)
    // Else the other working tree has a text of its own in this file, and the patch has brought all of this one into it.
    const isSame = ids[index] === copyIDs[index]
    const isWhole = isSame ? replace(from, to, name, copy) && original === contentOf(to, name) : original === captured
    if (isWhole) carried.set(name, original)
  }
  const files = [...carried].flatMap(([name, content]) => (isFile(content) ? name : []))
  yield* Effect.forEach(files, (name) => Effect.promise(() => flush(pathOf(to, name))), { concurrency: 16 })
  return carried as Carried
})

/**
 * Puts the originals of what has arrived back to what the index has, and gives the names of the files that stay: those
 * without a whole copy, and those that were written to since.
 */
export const removeOriginals = Effect.fnUntraced(function* (
  worktree: string,
  scope: string,
  carried: Carried
): Effect.fn.Return<readonly string[], GitError> {
  const place = { cwd: worktree }
  const list = (args: readonly string[]) =>
    Effect.map(gitOutput([...args, "-z", "--", scope], { ...place, config: onlyRealChanges }), (output) =>
      splitNames(output).filter((name) => carried.has(name))
    )
  // What git was told to overlook is in no patch either, and is not listed.
  const pending = Effect.all([
    list([...plainDiff, "--name-only"]),
    list(["ls-files", "--others", "--exclude-standard"])
  ])

  const [changed, untracked] = yield* pending
  const aside = makeAside(worktree)
  const hasArrived = (name: string) => aside.take(name, carried.get(name))
  removeEmptyFolders(worktree, untracked.filter(hasArrived))
  const restored = changed.filter(hasArrived)
  // Without "--force" it leaves alone what already stands there.
  const restore = runGit(["checkout-index", "--quiet", "-z", "--stdin"], { ...place, stdin: joinNames(restored) })
  yield* Effect.ignore(restore, { log: "Warn" })
  for (const name of restored) if (aside.taken.has(name) && !isTaken(worktree, name)) aside.putBack(name)
  const kept = yield* aside.drop
  return [...new Set([...kept, ...(yield* pending).flat()])]
})

/** Git's copy gives way to the original, unless somebody has written to it. */
function replace(from: string, to: string, name: string, copy: string | undefined) {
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

/** Else a power cut could leave the copies empty after their originals were deleted. Some drives know no such thing. */
async function flush(path: string | Buffer) {
  try {
    await using file = await open(path, "r+")
    await file.datasync()
  } catch {}
}

const isFile = (content: string | undefined): content is string => /^\w+$/.test(content ?? "")
