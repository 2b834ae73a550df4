// The projects of all folders. Clones and working trees of a repository share one.

import { Clock, Context, Effect, Layer, Schema, Scope } from "effect"
import { isRecord } from "#common/json.ts"
import { Event } from "#common/records/event.ts"
import type { Project as ProjectRecord, ProjectUpdate } from "#common/records/project.ts"
import { Git } from "#server/project/git/git.ts"
import {
  createRepository,
  explainUnreadable,
  type NewRepositoryError,
  requireGit
} from "#server/project/git/new-repository.ts"
import type { GitError } from "#server/project/git/run.ts"
import { ProjectDirectories } from "#server/project/identity/directories.ts"
import { findIcon } from "#server/project/identity/icon.ts"
import { ProjectIdentity, type Resolution } from "#server/project/identity/identity.ts"
import { foldersElsewhere, migrateProjectId } from "#server/project/identity/migration.ts"
import { changeProject, globalID, listProjects, readProject, recordOpening } from "#server/project/identity/table.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { currentInstance, type Instance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

/**
 * Raised by `update` alone. `updateRecord` returns undefined for an unknown identifier, and its
 * other callers ignore that.
 */
class ProjectNotFoundError extends Schema.TaggedError<ProjectNotFoundError>()("Project.NotFoundError", {
  projectID: Schema.String
}) {}

/**
 * Opening a folder finds its identifier, moves older records to it and writes the project's row.
 * Both openings and later changes are then copied into the open instances that `init` has
 * registered, and published as an event.
 */
export class Project extends Context.Service<
  Project,
  {
    /** Returns the project of a directory, and the working tree that contains it (`sandbox`). */
    readonly fromDirectory: (
      directory: string
    ) => Effect.Effect<{ readonly project: ProjectRecord; readonly sandbox: string }>
    /** Keeps the project record of the current instance up to date. */
    readonly init: () => Effect.Effect<void>
    readonly list: () => Effect.Effect<readonly ProjectRecord[]>
    /** Fields that are not given stay unchanged, also inside of `icon`. */
    readonly update: (
      input: ProjectUpdate & { readonly projectID: string }
    ) => Effect.Effect<ProjectRecord, ProjectNotFoundError>
    /** Creates a repository in a directory that is in none. With a `message`, its files are committed. */
    readonly initGit: (input: {
      readonly directory: string
      /**
       * The record that the caller has now. If its `vcs` is "git", it is returned as it is,
       * without a look at the disk.
       */
      readonly project: ProjectRecord
      /**
       * Has no effect if a `.git` is found in the directory or above it.
       */
      readonly message?: string | undefined
    }) => Effect.Effect<ProjectRecord, GitError | NewRepositoryError>
    /** Removes a deleted working tree from the project's record. */
    readonly removeSandbox: (projectID: string, directory: string) => Effect.Effect<void>
  }
>()("@kestrune/Project") {
  static readonly layer = Layer.effect(Project, Effect.gen(make))
  /**
   * Lists the services that `make` takes from the context. One that is added there is needed here
   * too.
   */
  static readonly node = LayerNode.make({
    service: Project,
    layer: Project.layer,
    dependencies: [
      Database.node,
      EventV2Bridge.node,
      FSUtil.node,
      Git.node,
      ProjectDirectories.node,
      ProjectIdentity.node,
      RuntimeFlags.node
    ]
  })
}

function* make() {
  const { db } = yield* Database
  const directories = yield* ProjectDirectories
  const events = yield* EventV2Bridge
  const fs = yield* FSUtil
  const git = yield* Git
  const identities = yield* ProjectIdentity
  const { experimentalIconDiscovery } = yield* RuntimeFlags
  // Icon searches run in this scope, so they can outlast the opening that started them, but not
  // the service.
  const scope = yield* Effect.scope
  // Open instances whose `project` is replaced on changes. Each leaves the set when its own scope
  // closes.
  const instances = new Set<Instance>()

  // The order of the steps matters: move the old records, look for vanished folders under the new
  // identifier, record the opening, tell the open instances, and only then store the identifier in
  // the repository. If an earlier step fails, the repository has not been given the new identifier
  // yet. Failures become defects, since the signature promises no error.
  const fromDirectory = Effect.fn("Project.fromDirectory")(function* (directory: string) {
    yield* Effect.logInfo("fromDirectory", { directory })
    const resolved = yield* identities.resolve(directory)
    const { id, previous, vcs } = resolved
    // A plain folder gets "/". A repository without commits is global as well, but has a `vcs` and
    // keeps its own folder.
    const sandbox = id === globalID && vcs === undefined ? "/" : resolved.directory
    const now = yield* Clock.currentTimeMillis
    const movedWorktrees = yield* migrate(resolved, now)
    const vanished = yield* vanishedFolders(id)
    const opening = { id, directory, sandbox, vcs: vcs?.type ?? fallbackVcs, vanished, now }
    // The project's row and its directory entry are written together or not at all. `tap` passes
    // on the project and drops the result of `create`.
    const project = yield* Effect.tap(
      recordOpening(db, opening),
      directories.create({ projectID: id, directory: sandbox })
    ).pipe(db.withTransaction)
    // The conversations of these folders have just moved, so new ones must not get the old identifier.
    yield* publishProject(
      project,
      (open) => open.directory === sandbox || [sandbox, ...movedWorktrees].includes(open.worktree)
    )
    if (vcs !== undefined && id !== previous && id !== globalID) yield* identities.commit({ store: vcs.store, id })
    // The search runs in the background, so opening doesn't wait for it, and a failure is only
    // logged.
    if (experimentalIconDiscovery && vcs !== undefined && id !== globalID) {
      yield* Effect.forkIn(Effect.ignore(discoverIcon(project), { log: "Debug" }), scope)
    }
    return { project, sandbox }
  }, Effect.orDie)

  /** Moves the project's records if its identifier has changed. Returns the working trees that moved. */
  const migrate = Effect.fnUntraced(function* ({ id, previous, directory }: Resolution, now: number) {
    // There is nothing to move if no identifier was known or it is the same. Records of the global
    // project stay, because they may belong to unrelated folders.
    if (previous === undefined || previous === globalID || previous === id) return []
    // If git can't list the linked working trees, only the folder itself moves.
    const linked = yield* Effect.orElseSucceed(git.worktree.list({ worktree: directory }), () => [])
    const worktrees = [directory, ...linked.map((entry) => entry.directory)]
    // Copies and clones elsewhere may still use the old identifier, so their folders are passed on
    // as `staying`.
    const staying = yield* foldersElsewhere(db, previous, worktrees)
    yield* migrateProjectId(db, { from: previous, to: id, sandbox: directory, staying, now })
    return worktrees
  })

  // For a record with the folders /a, /b and /c of which /b is deleted, the result holds just /b.
  // The global project and one that has no record yet yield an empty set.
  const vanishedFolders = Effect.fnUntraced(function* (id: string) {
    const project = id === globalID ? undefined : yield* readProject(db, id)
    const known = project === undefined ? [] : [project.worktree, ...project.sandboxes]
    const present = yield* Effect.filter(known, fs.isDir, { concurrency: "unbounded" })
    return new Set(known.filter((path) => !present.includes(path)))
  })

  const discoverIcon = Effect.fnUntraced(function* ({ id, icon, worktree }: ProjectRecord) {
    // An icon that was found before or set by the user makes the search unnecessary. A `color`
    // alone doesn't.
    const url = icon?.url || icon?.override ? undefined : yield* findIcon(fs, worktree)
    // Merges into the record as it is after the search, so a color chosen in the meantime is kept.
    if (url !== undefined) yield* updateRecord(id, (project) => ({ ...project, icon: { ...project.icon, url } }))
  })

  const updateRecord = Effect.fnUntraced(function* (id: string, next: (project: ProjectRecord) => ProjectRecord) {
    const updated = yield* Clock.currentTimeMillis
    // `next` receives a record whose `updated` time is already the new one. The listener for
    // "init" relies on this.
    const project = yield* changeProject(db, id, (known) => next({ ...known, time: { ...known.time, updated } }))
    if (project !== undefined) yield* publishProject(project)
    return project
  }, Effect.orDie)

  /**
   * Updates the record in open instances. Each keeps its own `vcs`, and in the global project its own `worktree`, since
   * that project covers many folders.
   */
  const publishProject = (project: ProjectRecord, hasJoined = (_: Instance) => false) =>
    Effect.suspend(() => {
      const { vcs: _, ...shared } = project
      for (const instance of instances) {
        const { id, worktree, vcs } = instance.project
        // An instance that has just moved still carries the old identifier, so only `hasJoined`
        // can recognize it.
        if (id !== project.id && !hasJoined(instance)) continue
        instance.project = { ...shared, ...(project.id === globalID && { worktree }), ...(vcs && { vcs }) }
      }
      // The event carries the full record, including `vcs`, and is sent even if no instance is
      // open.
      return events.publish(Event.ProjectUpdated, project)
    })

  // The command "init" writes the project's instructions, so running it marks the project as initialized.
  const stopListening = yield* events.listen(({ type, data, location }) => {
    const isInit = type === Event.CommandExecuted.type && isRecord(data) && data["name"] === "init"
    // Without a project in the event's location, there is no record to mark.
    if (!isInit || location?.project === undefined) return Effect.void
    return Effect.asVoid(
      updateRecord(location.project.id, ({ time, ...rest }) => ({
        ...rest,
        time: { ...time, initialized: time.updated }
      }))
    )
  })
  yield* Effect.addFinalizer(() => stopListening)

  return Project.of({
    fromDirectory,
    init: Effect.fn("Project.init")(function* () {
      const instance = yield* currentInstance
      instances.add(instance)
      // Without this, closed folders would stay in the set and be updated for as long as the
      // service runs.
      yield* Scope.addFinalizer(
        instance.scope,
        Effect.sync(() => instances.delete(instance))
      )
    }),
    list: Effect.fn("Project.list")(() => Effect.orDie(listProjects(db))),
    update: Effect.fn("Project.update")(function* ({ projectID, icon, ...fields }) {
      // An `icon` of { override } merged into a known { color } gives both. If `icon` is missing,
      // its spread adds nothing.
      const project = yield* updateRecord(projectID, (known) => ({
        ...known,
        ...fields,
        icon: { ...known.icon, ...icon }
      }))
      return project ?? (yield* new ProjectNotFoundError({ projectID }))
    }),
    initGit: Effect.fn("Project.initGit")(function* ({ directory, project, message }) {
      if (project.vcs === "git") return project
      yield* requireGit(directory)
      // Looks upwards too, so a subfolder of an existing repository doesn't get a repository of
      // its own.
      const [marker] = yield* Effect.orDie(fs.up({ targets: [".git"], start: directory }))
      if (marker === undefined) yield* createRepository(directory, message)
      else if ((yield* git.repo.discover(directory)) === undefined) yield* explainUnreadable(directory)
      // Opening again finds the new repository and gives the folder its own record, which replaces
      // the one passed in.
      return (yield* fromDirectory(directory)).project
    }),
    removeSandbox: Effect.fn("Project.removeSandbox")(function* (projectID, directory) {
      // The folder is recorded in two places, the directory entries and the project's `sandboxes`,
      // and has to leave both.
      yield* directories.remove({ projectID, directory })
      yield* updateRecord(projectID, (known) => ({
        ...known,
        sandboxes: known.sandboxes.filter((path) => path !== directory)
      }))
    })
  })
}

/**
 * Only changes the recorded type. The choice of `sandbox` and the storing of identifiers depend on
 * the `vcs` that was really found.
 */
const fallbackVcs = Flag.KESTRUNE_FAKE_VCS === "git" ? "git" : undefined
