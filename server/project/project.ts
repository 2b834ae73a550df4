// Every folder belongs to a project; clones and working trees of one repository share it.

import { join } from "node:path"
import { Clock, Context, Effect, Layer } from "effect"
import { Event } from "#common/event.ts"
import { type Project as ProjectRecord } from "#common/project.ts"
import { Git } from "#server/project/git/git.ts"
import { type Repository } from "#server/project/git/repository.ts"
import { globalID, recordOpening, storedSandboxes } from "#server/project/project-table.ts"
import { normalizeRemote } from "#server/project/remote-address.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { Hash } from "#server/runtime/hash.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Project extends Context.Service<
  Project,
  {
    /** `sandbox` is the working tree that holds the directory. */
    readonly fromDirectory: (
      directory: string
    ) => Effect.Effect<{ readonly project: ProjectRecord; readonly sandbox: string }>
  }
>()("@kestrune/Project") {
  static readonly layer = Layer.effect(Project, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Project,
    layer: Project.layer,
    dependencies: [Database.node, EventV2Bridge.node, FSUtil.node, Git.node]
  })
}

function* make() {
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  const fs = yield* FSUtil
  const git = yield* Git

  const idFile = ({ commonDirectory }: Repository) => join(commonDirectory, "kestrune")

  const storedID = (repository: Repository) =>
    fs.readFileString(idFile(repository)).pipe(
      Effect.map((text) => text.trim() || undefined),
      Effect.orElseSucceed(() => undefined)
    )

  const storeID = (repository: Repository, id: string) =>
    Effect.catch(fs.writeWithDirs(idFile(repository), id), (error) =>
      Effect.logWarning("project identifier not stored", { id, error: error.message })
    )

  /** Clones agree on their remote. Without one a repository keeps the identifier that is stored in it. */
  const identify = Effect.fnUntraced(function* (repository: Repository, stored: string | undefined) {
    const remote = normalizeRemote((yield* git.remote.get(repository)) ?? "")
    if (remote !== undefined) return Hash.fast(`git-remote:${remote}`)
    return stored ?? (yield* git.history.rootCommits(repository))[0] ?? globalID
  })

  const vanishedSandboxes = Effect.fnUntraced(function* (id: string) {
    const known = yield* storedSandboxes(db, id)
    const present = yield* Effect.filter(known, fs.isDir, { concurrency: "unbounded" })
    return new Set(known.filter((path) => !present.includes(path)))
  }, Effect.orDie)

  const fromDirectory = Effect.fn("Project.fromDirectory")(function* (directory: string) {
    yield* Effect.logInfo("fromDirectory", { directory })
    const repository = yield* git.repo.discover(directory)
    const sandbox = repository?.worktree ?? "/"
    const stored = repository && (yield* storedID(repository))
    const id = repository === undefined ? globalID : yield* identify(repository, stored)
    const project = yield* recordOpening(db, {
      id,
      previous: stored === id || stored === globalID ? undefined : stored,
      directory,
      sandbox,
      vcs: repository && "git",
      vanished: yield* vanishedSandboxes(id),
      now: yield* Clock.currentTimeMillis
    }).pipe(Effect.orDie)
    yield* events.publish(Event.ProjectUpdated, project)
    if (repository !== undefined && id !== stored && id !== globalID) yield* storeID(repository, id)
    return { project, sandbox }
  })

  return Project.of({ fromDirectory })
}
