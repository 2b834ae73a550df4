// Finds what git can destroy although no snapshot contains it: the commits of a repository, and changes that aren't
// committed in the part of a repository that isn't open.

import { appendFile, readFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { parentFoldersOf, splitNames } from "#server/project/git/name.ts"
import type { Repository } from "#server/project/git/repository.ts"
import { gitOutput } from "#server/project/git/run.ts"
import { type Stamps, stampsOf } from "#server/project/snapshot/capture/left-out.ts"

const listIn = (gitDirectory: string) => join(gitDirectory, "repositories")

export const isGitFolder = (path: string) => /(^|[/\\])\.git$/.test(path)

/** Notes the repositories among the folders of changed files. The caller must hold the lock of the store. */
export const noteRepositories = Effect.fnUntraced(function* (
  { worktree, gitDirectory }: Repository,
  changed: readonly string[]
) {
  const known = new Set(yield* Effect.promise(() => readRepositories(gitDirectory)))
  const folders = new Set(["", ...changed.flatMap(parentFoldersOf).map((folder) => `${folder}/`)])
  const names = Array.from(folders, (folder) => `${folder}.git`).filter((name) => !known.has(name))
  const found = [...(yield* stampsOf(worktree, names))].filter(([, stamp]) => stamp !== undefined)
  const lines = found.map(([name]) => `${JSON.stringify(name)}\n`).join("")
  if (lines !== "") yield* Effect.tryPromise(() => appendFile(listIn(gitDirectory), lines))
})

const readRepositories = (gitDirectory: string): Promise<readonly string[]> =>
  readFile(listIn(gitDirectory), "utf8").then(
    (text) =>
      text
        .split("\n")
        .filter(Boolean)
        .map((line) => JSON.parse(line)),
    () => []
  )

/** Lists the changes outside of the open folder, of which the snapshots contain all files. */
export const changedOutside = (worktree: string, scope: string) =>
  scope === "."
    ? Effect.succeed([])
    : gitOutput(["diff-index", "--name-only", "-z", "HEAD"], { cwd: worktree }).pipe(
        Effect.map((output) => splitNames(output).filter((name) => !name.startsWith(`${scope}/`))),
        // There is no repository, or no commit yet.
        Effect.orElseSucceed((): readonly string[] => [])
      )

/** Returns the present state of these files and of all known repositories. */
export const stampUnsaved = Effect.fnUntraced(function* (
  { worktree, gitDirectory }: Repository,
  files: readonly string[]
) {
  const repositories = yield* Effect.promise(() => readRepositories(gitDirectory))
  return yield* stampsOf(worktree, [...repositories, ...files])
})

/** Returns what is gone, or has another content. */
export const lostSince = Effect.fnUntraced(function* (worktree: string, before: Stamps) {
  const now = yield* stampsOf(worktree, [...before.keys()])
  const isLost = ([name, stamp]: readonly [string, string | undefined]) =>
    stamp !== undefined && (isGitFolder(name) ? now.get(name) === undefined : now.get(name) !== stamp)
  return [...before].filter(isLost).map(([name]) => name)
})
