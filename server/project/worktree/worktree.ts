// Git worktrees of the current project, in which a session can work without changing the main working tree.

import { existsSync } from "node:fs"
import { basename, dirname, isAbsolute, join } from "node:path"
import { Cause, Context, Effect, Fiber, FiberMap, Layer, Semaphore } from "effect"
import { Event } from "#common/records/event.ts"
import type { WorktreeCreateInput, WorktreeInfo, WorktreeTarget } from "#common/records/worktree.ts"
import { Config } from "#server/config/config.ts"
import { Trust } from "#server/config/trust/trust.ts"
import { Slug } from "#server/history/session/slug.ts"
import { GitCommands } from "#server/project/git/commands.ts"
import { Git } from "#server/project/git/git.ts"
import { gitOutput, gitValue } from "#server/project/git/run.ts"
import type { WorktreeEntry } from "#server/project/git/worktree.ts"
import { ProjectDirectories } from "#server/project/identity/directories.ts"
import { Project } from "#server/project/project.ts"
import {
  CreateFailedError,
  ListFailedError,
  mapErrorTo,
  NotGitError,
  RemoveFailedError,
  ResetFailedError
} from "#server/project/worktree/error.ts"
import { fillIncompleteWorktrees, fillWorktree } from "#server/project/worktree/fill.ts"
import { canonical, cleanDirectory, worktreesFolder } from "#server/project/worktree/folder.ts"
import { resetCheckout } from "#server/project/worktree/reset.ts"
import { runStartScripts } from "#server/project/worktree/start-scripts.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { currentInstance, projectRoot } from "#server/runtime/instance/instance.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"

type CreateInput = WorktreeCreateInput & { readonly detached?: boolean }

export class Worktree extends Context.Service<
  Worktree,
  {
    /** Lists all worktrees except the main one. */
    readonly list: () => Effect.Effect<readonly WorktreeInfo[], ListFailedError>
    /** Returns the name, folder and branch that a new worktree would get. */
    readonly makeWorktreeInfo: (input: {
      readonly name?: string
      readonly detached: boolean
    }) => Effect.Effect<WorktreeInfo, NotGitError | CreateFailedError>
    /** Returns when the files are checked out. If that fails, nothing of the worktree is left. */
    readonly createFromInfo: (info: WorktreeInfo) => Effect.Effect<void, NotGitError | CreateFailedError>
    /** Returns before the files are checked out. The event "worktree.ready" or "worktree.failed" follows. */
    readonly create: (input?: CreateInput) => Effect.Effect<WorktreeInfo, NotGitError | CreateFailedError>
    /**
     * Deletes a worktree, its folder, and its branch unless that is the default one. Refuses folders that are no
     * worktrees of the project.
     */
    readonly remove: (input: WorktreeTarget) => Effect.Effect<true, NotGitError | RemoveFailedError>
    /** Resets a worktree to the default branch, and discards all changes. */
    readonly reset: (input: WorktreeTarget) => Effect.Effect<true, NotGitError | ResetFailedError>
  }
>()("@kestrune/Worktree") {
  static readonly layer = Layer.effect(Worktree, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Worktree,
    layer: Worktree.layer,
    dependencies: [
      AppProcess.node,
      Config.node,
      EventV2Bridge.node,
      Git.node,
      GitCommands.node,
      InstanceStore.node,
      Project.node,
      ProjectDirectories.node,
      Trust.node
    ]
  })
}

function* make() {
  const commands = yield* GitCommands
  const config = yield* Config
  const directories = yield* ProjectDirectories
  const events = yield* EventV2Bridge
  const git = yield* Git
  const instances = yield* InstanceStore
  const processes = yield* AppProcess
  const projects = yield* Project
  const trust = yield* Trust
  /** Fibers that check out a worktree or run its start scripts, by directory. */
  const startFibers = yield* FiberMap.make<string>()
  const namingLock = Semaphore.makeUnsafe(1)
  yield* Effect.forkScoped(fillIncompleteWorktrees())

  const entriesOf = Effect.fnUntraced(function* (worktree: string) {
    const listed = yield* git.worktree.list({ worktree })
    return yield* Effect.forEach(listed, (entry) =>
      Effect.map(canonical(entry.directory), (directory): WorktreeEntry => ({ ...entry, directory }))
    )
  })

  /** Resolves a caller's path, and returns git's entry for it if there is one. */
  const locate = Effect.fnUntraced(function* (path: string) {
    const instance = yield* currentInstance
    // The path is not normalised first, since ".." behind a symbolic link leads elsewhere.
    const directory = yield* canonical(isAbsolute(path) ? path : `${instance.directory}/${path}`)
    const all = yield* entriesOf(instance.worktree)
    const primary = all[0]?.directory ?? instance.worktree
    return { directory, primary, entry: all.find((entry) => entry.directory === directory) }
  })

  const list = Effect.fn("Worktree.list")(function* () {
    if (!(yield* isGit)) return []
    const [primary, ...others] = yield* entriesOf((yield* currentInstance).worktree)
    return others.map(({ directory, branch }): WorktreeInfo => {
      const folderName = basename(directory).toLowerCase()
      const name = folderName === basename(primary!.directory).toLowerCase() ? basename(dirname(directory)) : folderName
      return { name, directory, ...(branch && { branch }) }
    })
  }, mapErrorTo(ListFailedError))

  const makeWorktreeInfo = Effect.fnUntraced(function* (requestedName: string, detached: boolean) {
    const { project, worktree } = yield* currentInstance
    const folder = yield* worktreesFolder(project.id)
    for (let attempt = 0; attempt < 30; attempt++) {
      const name =
        attempt === 0 && requestedName ? requestedName : [requestedName, Slug.create()].filter(Boolean).join("-")
      const branch = `kestrune/${name}`
      const taken = yield* gitValue(["rev-parse", "--quiet", "--verify", `refs/heads/${branch}`], { cwd: worktree })
      if (taken !== undefined || existsSync(join(folder, name))) continue
      return { name, directory: join(folder, name), ...(!detached && { branch }) }
    }
    return yield* new CreateFailedError({ message: "Failed to generate a unique worktree name" })
  })

  const register = Effect.fnUntraced(function* (info: WorktreeInfo) {
    const repository = yield* currentInstance
    if (!(yield* commands.hasHead(repository.worktree))) {
      return yield* new CreateFailedError({ message: "A worktree needs a commit, and the repository has none yet" })
    }
    yield* git.worktree.create({ repository, ...info, empty: true })
    yield* trust.inherit({ from: projectRoot(repository), to: info.directory })
  })
  /** Starts work in the background. It ends when the worktree is removed or reset. */
  const runIn = <E>({ directory }: WorktreeInfo, work: Effect.Effect<void, E>) =>
    FiberMap.run(startFibers, directory, Effect.interruptible(work))

  const create = Effect.fn("Worktree.create")(
    function* ({ name = "", startCommand, detached = false }: CreateInput = {}) {
      const info = yield* makeWorktreeInfo(Slug.from(name), detached).pipe(Effect.tap(register), namingLock.withPermit)
      yield* runIn(info, Effect.andThen(checkOut(info), openWorktree(info, startCommand)))
      return info
    },
    Effect.uninterruptible,
    mapErrorTo(CreateFailedError),
    onlyInGit
  )

  const createFromInfo = Effect.fn("Worktree.createFromInfo")(
    function* (info: WorktreeInfo) {
      yield* register(info)
      const checkout = yield* runIn(info, checkOut(info))
      yield* Effect.onError(Fiber.join(checkout), () => Effect.ignore(remove(info), { log: "Warn" }))
      yield* runIn(info, openWorktree(info))
    },
    Effect.uninterruptible,
    mapErrorTo(CreateFailedError),
    onlyInGit
  )

  const publishOptionsOf = ({ directory }: WorktreeInfo) =>
    Effect.map(currentInstance, ({ project: { id } }) => ({ location: { directory, project: { id, directory } } }))

  const announceFailure = Effect.fnUntraced(function* (step: string, info: WorktreeInfo, cause: Cause.Cause<unknown>) {
    const message = errorMessage(Cause.squash(cause))
    yield* Effect.logError(`worktree ${step} failed`, { directory: info.directory, message })
    yield* events.publish(Event.WorktreeFailed, { message }, yield* publishOptionsOf(info))
  })

  const checkOut = (info: WorktreeInfo) =>
    Effect.tapCause(fillWorktree(info.directory), (cause) => announceFailure("checkout", info, cause))

  const openWorktree = Effect.fnUntraced(function* (info: WorktreeInfo, startCommand?: string) {
    const { directory, ...nameAndBranch } = info
    yield* Effect.tapCause(instances.load({ directory }), (cause) => announceFailure("bootstrap", info, cause))
    yield* events.publish(Event.WorktreeReady, nameAndBranch, yield* publishOptionsOf(info))
    yield* runStartCommands(directory, startCommand)
  })

  const runStartCommands = Effect.fnUntraced(function* (directory: string, extra?: string) {
    const { project } = yield* currentInstance
    const { shell } = yield* config.get()
    yield* runStartScripts(processes, { directory, shell, commands: [project.commands?.start, extra] })
  })

  const remove = Effect.fn("Worktree.remove")(
    function* (target: WorktreeTarget) {
      const { project } = yield* currentInstance
      const { directory, primary, entry } = yield* locate(target.directory)
      if (entry?.kind === "main") return yield* refuse(`'${directory}' is a main working tree`)
      if (entry === undefined && !existsSync(directory)) return true as const
      if (entry === undefined && !(yield* isLeftover(project.id, directory))) {
        return yield* refuse(`Not a worktree of this project: ${directory}`)
      }

      yield* FiberMap.remove(startFibers, directory)
      yield* instances.disposeDirectory(directory)
      // Git's file watcher, if enabled, would keep the folder open.
      yield* Effect.ignore(git.run(["fsmonitor--daemon", "stop"], { cwd: directory, timeout: "5 seconds" }))
      // After an interrupted removal, ".git" may be missing. Git then doesn't recognise the worktree, and refuses to
      // delete it.
      const isHalfRemoved = !existsSync(join(directory, ".git")) && (yield* isLeftover(project.id, directory))
      if (isHalfRemoved) yield* cleanDirectory(directory)
      if (entry !== undefined) yield* unregister(primary, directory)
      yield* cleanDirectory(directory)
      yield* projects.removeSandbox(project.id, directory)
      // The worktree may have been switched to the default branch, which must not be deleted.
      if (entry?.branch !== undefined && entry.branch !== (yield* commands.defaultBranch(primary))?.name) {
        yield* gitOutput(["branch", "-D", "--", entry.branch], { cwd: primary }, "Failed to delete worktree branch")
      }
      return true as const
    },
    Effect.uninterruptible,
    mapErrorTo(RemoveFailedError),
    onlyInGit
  )

  /** Whether the server has created a folder that git doesn't know. Only such folders may be deleted. */
  const isLeftover = Effect.fnUntraced(function* (projectID: string, directory: string) {
    if (dirname(directory) === (yield* worktreesFolder(projectID))) return true
    return (yield* directories.get({ projectID, directory }))?.strategy !== undefined
  })

  /** Git may unregister the worktree and then fail to delete its files. That is no error here. */
  const unregister = (worktree: string, directory: string) =>
    Effect.catch(git.worktree.remove({ repository: { worktree }, directory, force: true }), (error) =>
      Effect.flatMap(entriesOf(worktree), (remaining) =>
        remaining.some((entry) => entry.directory === directory) ? error : Effect.void
      )
    )

  const reset = Effect.fn("Worktree.reset")(
    function* (target: WorktreeTarget) {
      const { directory, primary, entry } = yield* locate(target.directory)
      if (entry?.kind === "main") return yield* refuse("Cannot reset the primary workspace")
      // If a folder has lost its ".git", git would reset the repository around it.
      if (entry === undefined || (yield* git.repo.discover(directory))?.worktree !== directory) {
        return yield* refuse("Worktree not found")
      }
      const branch = yield* commands.defaultBranch(primary)
      if (branch === undefined) return yield* refuse("Default branch not found")

      yield* FiberMap.remove(startFibers, directory)
      yield* resetCheckout(directory, branch)
      yield* FiberMap.run(startFibers, directory, runStartCommands(directory))
      return true as const
    },
    mapErrorTo(ResetFailedError),
    onlyInGit
  )

  return Worktree.of({
    list,
    makeWorktreeInfo: ({ name = "", detached }) =>
      onlyInGit(mapErrorTo(CreateFailedError)(makeWorktreeInfo(Slug.from(name), detached))),
    createFromInfo,
    create,
    remove,
    reset
  })
}

const isGit = Effect.map(currentInstance, ({ project, worktree }) => project.vcs === "git" && worktree !== "/")

const onlyInGit = <A, E>(work: Effect.Effect<A, E>) =>
  Effect.flatMap(isGit, (is): Effect.Effect<A, E | NotGitError> =>
    is ? work : new NotGitError({ message: "Worktrees are only supported for git projects" })
  )

const refuse = (message: string) => Effect.fail(new Error(message))
