// The uncommitted changes of a folder: taken as one patch, put on another working tree, or thrown away.

import { Effect } from "effect"
import { splitNames } from "#server/project/git/name.ts"
import { readPortablePatch } from "#server/project/git/portable-patch.ts"
import { PatchError, type Repository, scopeOf } from "#server/project/git/repository.ts"
import { type GitError, gitOutput, gitValue } from "#server/project/git/run.ts"
import { asNewFiles } from "#server/project/git/scratch-index.ts"

interface Folder {
  readonly repository: Pick<Repository, "worktree">
  readonly path: string
}

/** Tracked changes first, then the untracked files. Before the first commit every file is new. */
const capture = ({ repository: { worktree }, path }: Folder) =>
  Effect.gen(function* () {
    const place = { cwd: worktree }
    const scope = scopeOf(worktree, path)
    const hasHead = (yield* gitValue(["rev-parse", "--quiet", "--verify", "HEAD^{commit}"], place)) !== undefined
    const tracked = hasHead ? yield* readPortablePatch(["HEAD", "--", scope], place) : ""
    const listing = ["ls-files", ...(hasHead ? [] : ["--cached"]), "--others", "--exclude-standard", "-z", "--", scope]
    const names = splitNames(yield* gitOutput(listing, place, "Failed to list untracked changes"))
    if (names.length === 0) return tracked
    const untracked = yield* asNewFiles(worktree, names)
    return [tracked, yield* readPortablePatch(untracked.compared, untracked.place)].filter(Boolean).join("\n")
  }).pipe(Effect.scoped, failingAs("capture", path))

/** All of the patch or nothing. It is applied at the root: in a folder below, git would skip files without a word. */
const apply = ({ repository, path, changes }: Folder & { readonly changes: string }) =>
  gitOutput(["apply", "--whitespace=nowarn", "-"], { cwd: repository.worktree, stdin: changes }).pipe(
    Effect.asVoid,
    Effect.uninterruptible,
    failingAs("apply", path)
  )

const discard = (input: Folder & { readonly index: "reset" | "preserve"; readonly untracked: "preserve" | "remove" }) =>
  Effect.gen(function* () {
    const place = { cwd: input.repository.worktree }
    const scope = scopeOf(place.cwd, input.path)
    const isReset = input.index === "reset"
    // Changes that git was told to overlook are in no copy either, and a checkout of the whole folder would undo them.
    const listing = isReset ? ["diff-index", "--diff-filter=a", "HEAD"] : ["diff-files"]
    const changed = yield* gitOutput([...listing, "--name-only", "--no-renames", "-z", "--", scope], place)
    if (changed.length > 0) {
      const args = ["checkout", ...(isReset ? ["HEAD"] : []), "--pathspec-from-file=-", "--pathspec-file-nul"]
      yield* gitOutput(args, { ...place, stdin: changed }, "Failed to restore tracked changes")
    }
    if (input.untracked === "preserve") return
    yield* gitOutput(["clean", "-fd", "--", scope], place, "Failed to clean untracked changes")
  }).pipe(failingAs("reset", input.path))

export const change = { capture, apply, discard }

const failingAs =
  (operation: PatchError["operation"], directory: string) =>
  <A>(work: Effect.Effect<A, GitError>) =>
    Effect.mapError(work, (cause) => new PatchError({ operation, directory, message: cause.message, cause }))
