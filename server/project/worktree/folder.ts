// Locates and deletes the folders of worktrees.

import { rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { Effect, Schedule } from "effect"
import { RemoveFailedError } from "#server/project/worktree/error.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"

/**
 * The folder in which the server creates a project's worktrees. The identifier may come from a file in the repository,
 * so it must not be used as a path unchecked.
 */
export const worktreesFolder = (projectID: string) =>
  canonical(join(Path.data, "worktree", /^\w+$/.test(projectID) ? projectID : Hash.fast(projectID)))

/** Returns the real path. Parts that don't exist stay as they are. */
export const canonical = (path: string): Effect.Effect<string> =>
  Effect.catch(
    Effect.tryPromise(() => realPath(path)),
    () =>
      dirname(path) === path
        ? Effect.succeed(path)
        : Effect.map(canonical(dirname(path)), (folder) => join(folder, basename(path)))
  )

/**
 * Deletes a folder. Retries, since programs that have just been stopped may still lock their files, on Windows for
 * seconds.
 */
export const cleanDirectory = (path: string, platform = process.platform) =>
  Effect.tryPromise({
    try: () => rm(path, { recursive: true, force: true }),
    catch: (error) => new RemoveFailedError({ message: errorMessage(error) })
  }).pipe(Effect.retry({ times: platform === "win32" ? 49 : 4, schedule: Schedule.spaced("100 millis") }))
