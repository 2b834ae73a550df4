// Makes a folder of the user a repository, if she wishes with a first commit of the files that it holds.

import { appendFile, mkdir, rm } from "node:fs/promises"
import { userInfo } from "node:os"
import { join, parse } from "node:path"
import { Effect, Schema } from "effect"
import { type NewRepositoryObstacle, newRepositoryObstacles } from "#common/new-repository.ts"
import { GitError, gitOutput, gitValue, runGit } from "#server/project/git/run.ts"
import { freeBytes } from "#server/project/git/storage/budget.ts"
import { RoomLeft } from "#server/project/git/storage/fit-budget.ts"
import { refresh } from "#server/project/git/storage/refresh.ts"
import { writeTree } from "#server/project/git/storage/tree.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { encodeName } from "#server/runtime/file/name-bytes.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"

export class NewRepositoryError extends Schema.TaggedError<NewRepositoryError>()("NewRepositoryError", {
  reason: Schema.Literals(newRepositoryObstacles),
  message: Schema.String
}) {}

/** The services that host repositories refuse larger files. */
const maxFileBytes = 100 * 1024 ** 2
/** A larger folder is likely an archive, and would need as much disk space again. */
const maxTotalBytes = 2 * 1024 ** 3

/** With a `message`, the files are committed. If anything fails, the folder is left as it was. */
export const createRepository = Effect.fnUntraced(function* (directory: string, message: string | undefined) {
  const fail = (reason: NewRepositoryObstacle, text: string) => new NewRepositoryError({ reason, message: text })
  if (contains(directory, Path.home) || parse(directory).root === directory)
    return yield* fail("notOneProject", `${directory} holds more than one project`)
  yield* Effect.mapError(runGit(["--version"], { cwd: directory }), (error) => fail("noGit", error.message))

  const gitDirectory = join(directory, ".git")
  const toError = (error: Error) => {
    if (/ENOSPC|EDQUOT|no space left|quota exceeded/i.test(error.message)) return fail("diskFull", error.message)
    return new GitError({ message: error.message, cause: error })
  }
  // Fails if there is one already, so that the removal below can't meet a repository of the user.
  yield* Effect.tryPromise({
    try: () => mkdir(gitDirectory),
    catch: (error) =>
      /\b(EACCES|EPERM|EROFS)\b/.test(errorMessage(error))
        ? fail("notWritable", errorMessage(error))
        : toError(error as Error)
  })
  const fill = Effect.gen(function* () {
    yield* gitOutput(["init", "--quiet"], { cwd: directory }, "Failed to initialize git repository")
    if (message !== undefined) yield* commitFiles(directory, gitDirectory, message)
  })
  yield* fill.pipe(
    Effect.mapError(toError),
    Effect.onError(() => Effect.promise(() => rm(gitDirectory, { recursive: true, force: true, maxRetries: 5 })))
  )
})

const commitFiles = Effect.fnUntraced(function* (directory: string, gitDirectory: string, message: string) {
  const repository = { worktree: directory, gitDirectory, commonDirectory: gitDirectory }
  const { skipped } = yield* refresh({
    repository,
    scope: ".",
    maximumUntrackedFileBytes: maxFileBytes,
    maximumUntrackedBytes: maxTotalBytes
  }).pipe(Effect.provideService(RoomLeft, async () => (await freeBytes(directory)) / 2))
  // Otherwise they would be listed as new files for ever.
  const patterns = skipped.map((name) => `/${name.replaceAll(/[\\*?[\]]| $/g, "\\$&")}\n`)
  yield* Effect.tryPromise(() => appendFile(join(gitDirectory, "info", "exclude"), encodeName(patterns.join(""))))
  const tree = yield* writeTree(repository)
  const config = yield* missingIdentity(directory)
  const commit = yield* gitOutput(["commit-tree", tree, "-m", message], { cwd: directory, config })
  yield* gitOutput(["update-ref", "HEAD", commit.toString().trim()], { cwd: directory })
})

/** Git refuses to commit for somebody without a name and an address. */
const missingIdentity = Effect.fnUntraced(function* (cwd: string) {
  const { username } = userInfo()
  const defaults = { "user.name": username, "user.email": `${username}@localhost` }
  const missing = yield* Effect.filter(Object.entries(defaults), ([name]) =>
    Effect.map(gitValue(["config", name], { cwd }), (value) => value === undefined)
  )
  return missing.map((setting) => setting.join("="))
})
