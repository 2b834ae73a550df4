// Copies the documents of earlier versions to the current layout. The old files are kept.

import { basename, join } from "node:path"
import { Clock, Effect, Schema } from "effect"
import { ChildProcess } from "effect/process"
import { onlyNamedRepositories } from "#common/git/git-programs.ts"
import { isGitPlaceholder } from "#common/node/apple-git.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { fileOf, folderOf, type Key } from "#server/runtime/storage/key.ts"

/** Runs the migrations that the marker file doesn't count yet. Stops at a failure and retries at the next start. */
export const migrate = Effect.fnUntraced(function* (data: string, root: string) {
  const fs = yield* FSUtil
  const marker = join(root, "migration")
  const done = Number.parseInt(yield* Effect.orElseSucceed(fs.readFileString(marker), () => "")) || 0
  const migrations = [shareLayout(join(data, "project"), root), separateDiffs(root)]
  for (const [index, migration] of migrations.entries()) {
    if (index < done) continue
    yield* Effect.logInfo("running migration", { index })
    const exit = yield* Effect.exit(Effect.andThen(migration, fs.writeWithDirs(marker, String(index + 1))))
    if (exit._tag === "Failure") return yield* Effect.logError("failed to run migration", { index, cause: exit.cause })
  }
})

/** Moves from one folder per project to a common layout. */
const shareLayout = Effect.fn("Storage.migration.1")(function* (projects: string, root: string) {
  const fs = yield* FSUtil
  if (!(yield* fs.isDir(projects))) return

  /** Returns the ids of the copied documents. */
  const copy = Effect.fnUntraced(function* (folder: string, prefix: Key) {
    const ids: string[] = []
    for (const file of yield* fs.glob("*.json", { cwd: folder, absolute: true })) {
      const dest = join(folderOf(root, prefix), basename(file))
      yield* Effect.logInfo("copying", { file, dest })
      const document = yield* fs.readJson(file)
      yield* fs.writeJson(dest, document)
      if (Schema.is(WithID)(document)) ids.push(document.id)
    }
    return ids
  })

  for (const { name, type } of yield* fs.readDirectoryEntries(projects)) {
    if (type !== "directory") continue
    yield* Effect.logInfo(`migrating project ${name}`)
    const old = join(projects, name, "storage", "session")
    const project = name === "global" ? undefined : yield* projectOf(old)
    if (project === undefined) continue
    yield* fs.writeJson(fileOf(root, ["project", project.id]), project)

    yield* Effect.logInfo(`migrating sessions for project ${project.id}`)
    for (const sessionID of yield* copy(join(old, "info"), ["session", project.id])) {
      yield* Effect.logInfo(`migrating messages for session ${sessionID}`)
      for (const messageID of yield* copy(folderOf(old, ["message", sessionID]), ["message", sessionID])) {
        yield* Effect.logInfo(`migrating parts for message ${messageID}`)
        yield* copy(folderOf(old, ["part", sessionID, messageID]), ["part", messageID])
      }
    }
  }
})

/** In the old layout, only messages contain the project's working tree. */
const projectOf = Effect.fnUntraced(function* (old: string) {
  const fs = yield* FSUtil
  const { run } = yield* AppProcess
  let worktree = "/"
  for (const file of yield* fs.glob("message/*/*.json", { cwd: old, absolute: true })) {
    const message = yield* fs.readJson(file)
    if (!Schema.is(WithRootPath)(message)) continue
    worktree = message.path.root
    break
  }
  if (!(yield* fs.isDir(worktree))) return undefined

  const env = commandEnvironment()
  if (isGitPlaceholder(env["PATH"])) return yield* Effect.fail(new Error("git is not installed"))
  const { stdout } = yield* run(
    ChildProcess.make("git", ["-c", onlyNamedRepositories, "rev-list", "--max-parents=0", "--all"], {
      cwd: worktree,
      env
    })
  )
  const [id] = stdout.toString().split(/\s+/).filter(Boolean).toSorted()
  const now = yield* Clock.currentTimeMillis
  return id === undefined ? undefined : { id, vcs: "git", worktree, time: { created: now, initialized: now } }
})

/** Moves the diffs from the summaries of sessions to documents of their own. */
const separateDiffs = Effect.fn("Storage.migration.2")(function* (root: string) {
  const fs = yield* FSUtil
  for (const file of yield* fs.glob("session/*/*.json", { cwd: root, absolute: true })) {
    const session = yield* fs.readJson(file)
    if (!Schema.is(WithDiffs)(session)) continue
    const { diffs } = session.summary
    const sum = (count: "additions" | "deletions") => diffs.reduce((total, diff) => total + diff[count], 0)
    const summary = { additions: sum("additions"), deletions: sum("deletions") }
    yield* fs.writeJson(fileOf(root, ["session_diff", session.id]), diffs)
    yield* fs.writeJson(fileOf(root, ["session", session.projectID, session.id]), { ...session, summary })
  }
})

const WithID = Schema.Struct({ id: Schema.String })
const WithRootPath = Schema.Struct({ path: Schema.Struct({ root: Schema.NonEmptyString }) })
const WithDiffs = Schema.Struct({
  id: Schema.String,
  projectID: Schema.String,
  summary: Schema.Struct({
    diffs: Schema.Array(Schema.Struct({ additions: Schema.Natural, deletions: Schema.Natural }))
  })
})
