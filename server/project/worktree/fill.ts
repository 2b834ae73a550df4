// Checks out the files of a new worktree. Files that were created there meanwhile are not overwritten.

import { existsSync, globSync, statSync } from "node:fs"
import { readFile, rm } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Effect } from "effect"
import { move } from "#common/node/file-in-use.ts"
import { GitError, gitMessage, gitOutput, patternEnvironment, runGit } from "#server/project/git/run.ts"
import { Path } from "#server/runtime/global.ts"

/**
 * Completes worktrees whose checkout was interrupted by a crash. Otherwise, the next commit there would delete the
 * missing files.
 */
export const fillIncompleteWorktrees = Effect.fn("Worktree.fillIncompleteWorktrees")(function* () {
  const root = join(Path.data, "worktree")
  // Most users have no worktrees, and then Node needn't load its glob module at the start.
  if (!existsSync(root)) return
  for (const link of globSync("*/*/.git", { cwd: root }))
    yield* Effect.ignore(fillIfIncomplete(dirname(join(root, link))), { log: "Warn" })
})

const fillIfIncomplete = Effect.fnUntraced(function* (cwd: string) {
  const index = yield* indexOf(cwd)
  if (!existsSync(dirname(index)) || existsSync(index)) return
  // Another server is working here. Git's own lock is empty. Ours isn't, and it has a lock of its own while its server
  // lives.
  if (existsSync(`${index}.lock.lock`) || statSync(`${index}.lock`, { throwIfNoEntry: false })?.size === 0) return
  yield* Effect.logInfo("filling a worktree that was cut off", { directory: cwd })
  yield* fillWorktree(cwd)
})

/**
 * The new index is written under the name of git's lock until all files are there. Otherwise, a commit meanwhile would
 * delete missing files.
 */
export const fillWorktree = Effect.fnUntraced(function* (cwd: string) {
  const index = yield* indexOf(cwd)
  const lock = `${index}.lock`
  const gitOptions = { cwd, environment: { ...patternEnvironment, GIT_INDEX_FILE: lock } }
  yield* Effect.gen(function* () {
    yield* gitOutput(["read-tree", "HEAD"], gitOptions)
    const checkout = yield* runGit(["checkout-index", "--all", "--index", "--quiet"], gitOptions)
    // Git reports each existing file as a failure.
    const missing = yield* gitOutput(["ls-files", "--deleted"], gitOptions)
    if (missing.length > 0) yield* new GitError({ message: gitMessage(checkout) || "Failed to populate worktree" })
    yield* Effect.tryPromise(() => move(lock, index))
  }).pipe(Effect.onError(() => Effect.ignore(Effect.tryPromise(() => rm(lock, { force: true })))))
})

const indexOf = (cwd: string) =>
  Effect.map(
    Effect.tryPromise(() => readFile(join(cwd, ".git"), "utf8")),
    (link) => join(link.replace(/^gitdir: /, "").trimEnd(), "index")
  )
