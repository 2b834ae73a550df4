// Writes the index of a storage repository so that git notices every change, also on disks that store coarse times, such as
// USB sticks.

import { existsSync } from "node:fs"
import { rm, stat, utimes } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import type { Repository } from "#server/project/git/repository.ts"
import { GitError } from "#server/project/git/run.ts"
import { coarseStepMs, isCoarseTime } from "#server/runtime/file/coarse-time.ts"

/**
 * Runs a git command that writes the index. Git only reads a file of unchanged size and time again if it isn't older than
 * the index. The index is on another disk, which stores exact times: a file that changes twice within one step of its own
 * disk would seem to be older. So there, the index is dated back by one step.
 */
export const writeIndex = <A>({ worktree, gitDirectory }: Repository, write: Effect.Effect<A, GitError>) =>
  Effect.gen(function* () {
    const started = Date.now()
    // Git dies if a program shortens a file that it has mapped to memory, and leaves its lock.
    const removeLock = Effect.tryPromise(() => rm(join(gitDirectory, "index.lock"), { force: true }))
    const result = yield* Effect.tapError(write, () => Effect.ignore(removeLock, { log: "Warn" }))
    yield* Effect.tryPromise({
      try: async () => {
        const index = join(gitDirectory, "index")
        const time = new Date(started - coarseStepMs)
        if (isCoarseTime((await stat(worktree)).mtimeMs) && existsSync(index)) await utimes(index, time, time)
      },
      catch: (cause) => new GitError({ message: "The time of the index can't be set", cause })
    })
    return result
  })
