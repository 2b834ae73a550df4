// Throw-away indexes, for comparisons that must leave the repository's own alone.

import { randomUUID } from "node:crypto"
import { rm } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { joinNames } from "#server/project/git/name.ts"
import { type GitOptions, gitOutput } from "#server/project/git/run.ts"
import { Path } from "#server/runtime/global.ts"

/** The place with an empty index, whose file ends with the scope. */
export const scratchIndex = (place: GitOptions, folder: string) =>
  Effect.acquireRelease(
    Effect.sync(() => join(folder, `preview-${randomUUID()}.index`)),
    (file) => Effect.ignore(Effect.tryPromise(() => rm(file, { force: true })))
  ).pipe(
    Effect.map((file): GitOptions => ({
      ...place,
      environment: { ...place.environment, GIT_INDEX_FILE: file },
      config: [...(place.config ?? []), "core.splitIndex=false", "core.ignoreStat=false", "core.sparseCheckout=false"]
    }))
  )

/** Enters names into an index without reading their files; git looks at the disk when it is asked about them. */
export const enterNames = Effect.fnUntraced(function* (place: GitOptions, names: readonly string[]) {
  const emptyTree = (yield* gitOutput(["hash-object", "-t", "tree", "--stdin"], place)).toString().trim()
  const stdin = joinNames(names.map((name) => `100644 ${emptyTree}\t${name}`))
  yield* gitOutput(["update-index", "-z", "--index-info"], { ...place, stdin })
  return emptyTree
})

/** What makes one `git diff` show any number of files as new. Nothing is written into the repository. */
export const asNewFiles = Effect.fnUntraced(function* (worktree: string, names: readonly string[]) {
  const place = yield* scratchIndex({ cwd: worktree }, Path.tmp)
  // A repository inside the working tree is listed as its folder.
  const files = names.filter((name) => !name.endsWith("/"))
  return { place, compared: [yield* enterNames(place, files), "--"] }
})
