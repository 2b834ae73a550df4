// Temporary folders for files that git compares, merges or patches.

import { mkdtemp, rm } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { retryWhileInUse } from "#common/node/file-in-use.ts"
import { GitError } from "#server/project/git/run.ts"
import { Path } from "#server/runtime/global.ts"

export const tryFileWork = <A>(work: () => Promise<A>) =>
  Effect.tryPromise({ try: work, catch: (cause) => new GitError({ message: String(cause), cause }) })

/** If another program holds the folder, what was compared, merged or patched in it still counts. */
export const deleteScratchFolder = (folder: string) =>
  Effect.ignore(
    tryFileWork(() => retryWhileInUse(() => rm(folder, { recursive: true, force: true }))),
    { log: "Warn", message: "a temporary folder was not deleted" }
  )

/** It is deleted when the scope closes. */
export const scratchFolder = Effect.acquireRelease(
  tryFileWork(() => mkdtemp(join(Path.tmp, "versions-"))),
  deleteScratchFolder
)
