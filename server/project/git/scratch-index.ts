// Temporary git indexes, for comparisons that must not change the repository's own index.

import { randomUUID } from "node:crypto"
import { rm } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { joinNames } from "#server/project/git/name.ts"
import { type GitOptions, gitOutput } from "#server/project/git/run.ts"
import { Path } from "#server/runtime/global.ts"

/** Returns options that make git use an empty index. Its file is deleted when the scope closes. */
export const scratchIndex = (gitOptions: GitOptions, folder: string) =>
  Effect.acquireRelease(
    Effect.sync(() => join(folder, `preview-${randomUUID()}.index`)),
    (file) => Effect.ignore(Effect.tryPromise(() => rm(file, { force: true })))
  ).pipe(
    Effect.map((file): GitOptions => ({
      ...gitOptions,
      environment: { ...gitOptions.environment, GIT_INDEX_FILE: file },
      config: [
        ...(gitOptions.config ?? []),
        "core.splitIndex=false",
        "core.ignoreStat=false",
        "core.sparseCheckout=false"
      ]
    }))
  )

/** Adds names to an index without reading their files. Git reads a file when a later command compares it. */
export const addNamesToIndex = Effect.fnUntraced(function* (gitOptions: GitOptions, names: readonly string[]) {
  const emptyTree = (yield* gitOutput(["hash-object", "-t", "tree", "--stdin"], gitOptions)).toString().trim()
  const stdin = joinNames(names.map((name) => `100644 ${emptyTree}\t${name}`))
  yield* gitOutput(["update-index", "-z", "--index-info"], { ...gitOptions, stdin })
  return emptyTree
})

/**
 * Returns the options and arguments with which one `git diff` shows the files as new. Nothing is written to the
 * repository.
 */
export const asNewFiles = Effect.fnUntraced(function* (worktree: string, names: readonly string[]) {
  const gitOptions = yield* scratchIndex({ cwd: worktree }, Path.tmp)
  // Git lists a nested repository as its folder.
  const files = names.filter((name) => !name.endsWith("/"))
  return { gitOptions, compared: [yield* addNamesToIndex(gitOptions, files), "--"] }
})
