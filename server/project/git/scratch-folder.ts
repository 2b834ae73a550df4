// Temporary folders for files that git compares or merges.

import { mkdtemp, rm } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { retryWhileInUse } from "#common/file-in-use.ts"
import { GitError } from "#server/project/git/run.ts"
import { Path } from "#server/runtime/global.ts"

export const tryFileWork = <A>(work: () => Promise<A>) =>
  Effect.tryPromise({ try: work, catch: (cause) => new GitError({ message: String(cause), cause }) })

/** It is deleted when the scope closes. If another program holds it, what was compared or merged in it still counts. */
export const scratchFolder = Effect.acquireRelease(
  tryFileWork(() => mkdtemp(join(Path.tmp, "versions-"))),
  (folder) =>
    Effect.ignore(
      tryFileWork(() => retryWhileInUse(() => rm(folder, { recursive: true, force: true }))),
      { log: "Warn", message: "a temporary folder was not deleted" }
    )
)
