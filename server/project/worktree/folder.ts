// The folders of worktrees: where the server makes them, what they are really called, and their deletion.

import { rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { Effect, Schedule } from "effect"
import { RemoveFailedError } from "#server/project/worktree/error.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"

/** The identifier may come from a file in the repository, and must not lead anywhere else. */
export const homeOfWorktrees = (projectID: string) =>
  canonical(join(Path.data, "worktree", /^\w+$/.test(projectID) ? projectID : Hash.fast(projectID)))

/** The real path, as far as it exists. */
export const canonical = (path: string): Effect.Effect<string> =>
  Effect.catch(
    Effect.tryPromise(() => realPath(path)),
    () =>
      dirname(path) === path
        ? Effect.succeed(path)
        : Effect.map(canonical(dirname(path)), (folder) => join(folder, basename(path)))
  )

/** Programs that have just been stopped hold their files a little longer, on Windows much longer. */
export const cleanDirectory = (path: string, platform = process.platform) =>
  Effect.tryPromise({
    try: () => rm(path, { recursive: true, force: true }),
    catch: (error) => new RemoveFailedError({ message: errorMessage(error) })
  }).pipe(Effect.retry({ times: platform === "win32" ? 49 : 4, schedule: Schedule.spaced("100 millis") }))
