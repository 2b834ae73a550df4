// The files of a worktree that has none yet. What is written there meanwhile is left as it is.

import { existsSync, globSync, statSync } from "node:fs"
import { readFile, rm } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Effect } from "effect"
import { move } from "#common/held.ts"
import { GitError, gitMessage, gitOutput, runGit, withPatterns } from "#server/project/git/run.ts"
import { Path } from "#server/runtime/global.ts"

/** A server that dies while it fills a worktree leaves files out, and the next commit there would delete them. */
export const fillUnfilled = Effect.fn("Worktree.fillUnfilled")(function* () {
  const root = join(Path.data, "worktree")
  // Few have any, and the start should not wait until Node has loaded its search for names.
  if (!existsSync(root)) return
  for (const link of globSync("*/*/.git", { cwd: root }))
    yield* Effect.ignore(resume(dirname(join(root, link))), { log: "Warn" })
})

const resume = Effect.fnUntraced(function* (cwd: string) {
  const index = yield* indexOf(cwd)
  if (!existsSync(dirname(index)) || existsSync(index)) return
  // Another server is at work. Git's own lock is empty, and the one below is not when its server has died.
  if (existsSync(`${index}.lock.lock`) || statSync(`${index}.lock`, { throwIfNoEntry: false })?.size === 0) return
  yield* Effect.logInfo("filling a worktree that was cut off", { directory: cwd })
  yield* fillWorktree(cwd)
})

/** The new index is git's lock until all files are there: a commit would else delete those that are missing. */
export const fillWorktree = Effect.fnUntraced(function* (cwd: string) {
  const index = yield* indexOf(cwd)
  const lock = `${index}.lock`
  const place = { cwd, environment: { ...withPatterns, GIT_INDEX_FILE: lock } }
  yield* Effect.gen(function* () {
    yield* gitOutput(["read-tree", "HEAD"], place)
    const written = yield* runGit(["checkout-index", "--all", "--index", "--quiet"], place)
    // Git counts each file that is already there as a failure.
    const missing = yield* gitOutput(["ls-files", "--deleted"], place)
    if (missing.length > 0) yield* new GitError({ message: gitMessage(written) || "Failed to populate worktree" })
    yield* Effect.tryPromise(() => move(lock, index))
  }).pipe(Effect.onError(() => Effect.ignore(Effect.tryPromise(() => rm(lock, { force: true })))))
})

const indexOf = (cwd: string) =>
  Effect.map(
    Effect.tryPromise(() => readFile(join(cwd, ".git"), "utf8")),
    (link) => join(link.replace(/^gitdir: /, "").trimEnd(), "index")
  )
