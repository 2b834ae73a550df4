// Resets a worktree to the default branch, and deletes all other files.

import { resolve } from "node:path"
import { Effect } from "effect"
import type { DefaultBranch } from "#server/project/git/commands.ts"
import { unquoteGitPath } from "#server/project/git/name.ts"
import { gitOutput, patternEnvironment, runGit } from "#server/project/git/run.ts"
import { ResetFailedError } from "#server/project/worktree/error.ts"
import { cleanDirectory } from "#server/project/worktree/folder.ts"
import { contains } from "#server/runtime/file/path.ts"

export const resetCheckout = Effect.fnUntraced(function* (directory: string, { name, ref }: DefaultBranch) {
  const gitOptions = { cwd: directory, environment: patternEnvironment }
  if (ref !== name) {
    const remote = ref.slice(0, -`/${name}`.length)
    yield* gitOutput(["fetch", "--", remote, name], gitOptions, `Failed to fetch ${ref}`)
  }
  yield* gitOutput(["reset", "--hard", ref, "--"], gitOptions, "Failed to reset worktree to target")
  yield* sweep(directory)
  for (const [args, failureMessage] of submoduleSteps)
    yield* gitOutput(["submodule", ...args], gitOptions, failureMessage)
  const localChanges = (yield* gitOutput(["status", "--porcelain=v1"], gitOptions, "Failed to read git status"))
    .toString()
    .trim()
  if (localChanges !== "")
    yield* new ResetFailedError({ message: `Worktree reset left local changes:\n${localChanges}` })
})

const submoduleSteps = [
  [["update", "--init", "--recursive", "--force"], "Failed to update submodules"],
  [["foreach", "--recursive", "git", "reset", "--hard"], "Failed to reset submodules"],
  [["foreach", "--recursive", "git", "clean", "-fdx"], "Failed to clean submodules"]
] as const

/** Deletes untracked files. Those that git can't delete at once are retried, and then git checks again. */
const sweep = Effect.fnUntraced(function* (directory: string) {
  const clean = ["clean", "-ffdx"]
  const { exitCode, stderr } = yield* runGit(clean, { cwd: directory })
  if (exitCode === 0) return
  for (const path of failedRemoves(stderr).map((name) => resolve(directory, name))) {
    if (path !== directory && contains(directory, path)) yield* Effect.ignore(cleanDirectory(path))
  }
  yield* gitOutput(clean, { cwd: directory }, "Failed to clean worktree")
})

/** Parses the paths that git could not delete. */
const failedRemoves = (text: string) =>
  Array.from(text.matchAll(/^\s*warning:\s+failed to remove\s+(.+):\s/gim), ([, path = ""]) =>
    unquoteGitPath(path.trim()).replace(/^'(.*)'$/, "$1")
  ).filter(Boolean)
