// Moves the uncommitted changes of a folder to another working tree: captures them as a patch, applies it there, and
// removes the originals.

import { Effect } from "effect"
import { confirmCopies, removeOriginals } from "#server/project/git/copied-files.ts"
import { splitNames } from "#server/project/git/name.ts"
import { patchFiles } from "#server/project/git/patch-files.ts"
import { readPortablePatch } from "#server/project/git/portable-patch.ts"
import { PatchError, type Repository, scopeOf } from "#server/project/git/repository.ts"
import { type GitError, gitOutput, gitValue } from "#server/project/git/run.ts"
import { asNewFiles } from "#server/project/git/scratch-index.ts"
import { withoutApplied } from "#server/project/git/without-applied.ts"

interface Folder {
  readonly repository: Pick<Repository, "worktree">
  readonly path: string
}

/**
 * The patch contains the tracked changes first, then the untracked files. Before the first commit, every file is new.
 */
const capture = ({ repository: { worktree }, path }: Folder) =>
  Effect.gen(function* () {
    const gitOptions = { cwd: worktree }
    const scope = scopeOf(worktree, path)
    const hasHead = (yield* gitValue(["rev-parse", "--quiet", "--verify", "HEAD^{commit}"], gitOptions)) !== undefined
    const tracked = hasHead ? yield* readPortablePatch(["HEAD", "--", scope], gitOptions) : ""
    const listing = ["ls-files", ...(hasHead ? [] : ["--cached"]), "--others", "--exclude-standard", "-z", "--", scope]
    const names = splitNames(yield* gitOutput(listing, gitOptions, "Failed to list untracked changes"))
    if (names.length === 0) return tracked
    const untracked = yield* asNewFiles(worktree, names)
    return [tracked, yield* readPortablePatch(untracked.compared, untracked.gitOptions)].filter(Boolean).join("\n")
  }).pipe(Effect.scoped, mapToPatchError("capture", path))

interface ApplyInput extends Folder {
  readonly changes: string
  /** Leaves files as they are that have their new content already. Otherwise, they make the patch fail. */
  readonly skipApplied?: boolean
}

/** Applies the whole patch or nothing. */
const apply = ({ repository: { worktree }, path, changes, skipApplied = false }: ApplyInput) =>
  Effect.gen(function* () {
    const missing = skipApplied ? yield* withoutApplied(worktree, changes) : changes
    if (missing !== "" || !skipApplied) yield* patchFiles(worktree, missing)
  }).pipe(Effect.uninterruptible, mapToPatchError("apply", path))

/**
 * Removes the changes that a patch has carried to another working tree: untracked files are deleted, others restored
 * from the index. Returns the names of files that stay because their copies are incomplete.
 */
const removeCopied = (input: Folder & { readonly changes: string; readonly to: string }) =>
  Effect.gen(function* () {
    const { worktree } = input.repository
    const copied = yield* confirmCopies(worktree, input.to, input.changes)
    return yield* removeOriginals(worktree, scopeOf(worktree, input.path), copied)
  }).pipe(mapToPatchError("reset", input.path))

export const change = { capture, apply, removeCopied }

const mapToPatchError =
  (operation: PatchError["operation"], directory: string) =>
  <A>(work: Effect.Effect<A, GitError>) =>
    Effect.mapError(work, (cause) => new PatchError({ operation, directory, message: cause.message, cause }))
