// The uncommitted changes of a folder: taken as one patch, put on another working tree, or thrown away.

import { readFile } from "node:fs/promises"
import { Effect } from "effect"
import { fileFromPatchChunk, onlyRealChanges, plainDiff, splitGitPatch } from "#server/project/git/diff.ts"
import { joinNames, pathOf, splitNames } from "#server/project/git/name.ts"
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
    // What git was told to overlook is in no copy either, and a checkout of the whole folder would undo it.
    const since = isReset ? ["--diff-filter=a", "HEAD"] : []
    const listing = [...plainDiff, "--name-only", "-z", ...since, "--", scope]
    const changed = yield* gitOutput(listing, { ...place, config: onlyRealChanges })
    if (changed.length > 0) {
      const args = ["checkout", ...(isReset ? ["HEAD"] : []), "--pathspec-from-file=-", "--pathspec-file-nul"]
      yield* gitOutput(args, { ...place, stdin: changed }, "Failed to restore tracked changes")
    }
    if (input.untracked === "preserve") return
    yield* gitOutput(["clean", "-fd", "--", scope], place, "Failed to clean untracked changes")
  }).pipe(failingAs("reset", input.path))

/**
 * The files that have not arrived as they are. Git's filters may leave things out, such as the results in a notebook,
 * and a patch then lacks them.
 */
const filteredOut = (input: { readonly from: string; readonly to: string; readonly changes: string }) =>
  Effect.gen(function* () {
    const patches = splitGitPatch({ bytes: Buffer.from(input.changes), truncated: false })
    const stdin = joinNames(patches.flatMap((patch) => fileFromPatchChunk(patch) ?? []))
    const fields = splitNames(yield* gitOutput(["check-attr", "--stdin", "-z", "filter"], { cwd: input.from, stdin }))
    const filtered = fields.filter((_, at) => at % 3 === 0 && !/^un(specified|set)$/.test(fields[at + 2]!))
    return yield* Effect.filter(filtered, (name) => Effect.promise(() => differs(name, input.from, input.to)))
  }).pipe(failingAs("reset", input.from))

const differs = async (name: string, ...worktrees: ReadonlyArray<string>) => {
  const [one, other] = await Promise.all(worktrees.map((tree) => readFile(pathOf(tree, name)).catch(() => undefined)))
  return one !== undefined && other?.equals(one) !== true
}

export const change = { capture, apply, discard, filteredOut }

const failingAs =
  (operation: PatchError["operation"], directory: string) =>
  <A>(work: Effect.Effect<A, GitError>) =>
    Effect.mapError(work, (cause) => new PatchError({ operation, directory, message: cause.message, cause }))
