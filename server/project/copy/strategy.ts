// Strategies for copying a project.

import { Effect } from "effect"
import { type CopyError, DirectoryUnavailableError, ForceRequiredError } from "#server/project/copy/error.ts"
import type { Git } from "#server/project/git/git.ts"
import { realPath } from "#server/runtime/file/real-path.ts"

/**
 * `directory` is the copy in `create` and `remove`, but in `list` it may be the original or any
 * copy.
 */
interface Strategy {
  readonly id: string
  readonly create: (input: {
    readonly sourceDirectory: string
    readonly directory: string
  }) => Effect.Effect<{ readonly directory: string }, CopyError>
  readonly remove: (input: { readonly directory: string; readonly force: boolean }) => Effect.Effect<void, CopyError>
  /** Lists the original of a directory and all its copies. */
  readonly list: (
    directory: string
  ) => Effect.Effect<readonly { readonly directory: string; readonly type: "root" | "copy" }[], CopyError>
}

export function makeGitWorktreeStrategy(git: Git["Service"]): Strategy {
  // Turns a missing repository into a typed failure, so that the methods below can rely on having
  // one.
  const repositoryOf = Effect.fnUntraced(function* (directory: string) {
    return (yield* git.repo.discover(directory)) ?? (yield* new DirectoryUnavailableError({ directory }))
  })

  return {
    id: "git_worktree",
    create: Effect.fn("ProjectCopy.GitWorktree.create")(function* ({ sourceDirectory, directory }) {
      yield* git.worktree.create({ repository: yield* repositoryOf(sourceDirectory), directory })
      // The real path exists only after git has made the folder, so the order matters.
      return { directory: yield* existing(directory) }
    }),
    remove: Effect.fn("ProjectCopy.GitWorktree.remove")(function* ({ directory, force }) {
      // Git must not run in the folder that it deletes, so it runs in the shared git directory.
      const repository = { worktree: (yield* repositoryOf(directory)).commonDirectory }
      // Recognises by git's wording that `--force` would help, as with uncommitted changes or
      // submodules. With `force` already set, the same message stays an ordinary git error.
      yield* Effect.mapError(git.worktree.remove({ repository, directory, force }), (error) =>
        !force && /use --force|containing submodules/.test(error.message)
          ? new ForceRequiredError({ message: error.message })
          : error
      )
    }),
    list: Effect.fn("ProjectCopy.GitWorktree.list")(function* (directory) {
      // Git may list a working tree whose folder is gone. Its path can't be resolved, so it
      // becomes an empty list instead of failing the whole call.
      const found = yield* Effect.forEach(yield* git.worktree.list(yield* repositoryOf(directory)), (entry) =>
        Effect.match(existing(entry.directory), {
          onFailure: () => [],
          onSuccess: (path) => [{ directory: path, type: entry.kind === "main" ? "root" : "copy" } as const]
        })
      )
      // Removes the nesting: [[a], [], [b]] becomes [a, b].
      return found.flat()
    })
  }
}

/** Returns the real path of a directory, or fails if it doesn't exist. */
export const existing = (directory: string) =>
  Effect.tryPromise({ try: () => realPath(directory), catch: () => new DirectoryUnavailableError({ directory }) })
