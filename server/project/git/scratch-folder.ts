// Temporary folders for files that git compares or merges.

import { mkdtemp, rm } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { GitError } from "#server/project/git/run.ts"
import { Path } from "#server/runtime/global.ts"

export const attempt = <A>(work: () => Promise<A>) =>
  Effect.tryPromise({ try: work, catch: (cause) => new GitError({ message: String(cause), cause }) })

/** It is deleted when the scope closes. */
export const scratchFolder = Effect.acquireRelease(
  attempt(() => mkdtemp(join(Path.tmp, "versions-"))),
  (folder) => Effect.promise(() => rm(folder, { recursive: true, force: true }))
)
