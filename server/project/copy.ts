// Creates, deletes and registers copies of a project's working directory.

import { basename, isAbsolute, join } from "node:path"
import { Context, Effect, Layer, Schema } from "effect"
import type { ProjectCopyInput, ProjectCopyRemoval, ProjectDirectory } from "#common/records/project.ts"
import { Trust } from "#server/config/trust/trust.ts"
import { Slug } from "#server/history/session/slug.ts"
import { Git } from "#server/project/git/git.ts"
import type { GitError } from "#server/project/git/run.ts"
import { ProjectDirectories } from "#server/project/identity/directories.ts"
import { Project } from "#server/project/project.ts"
import { canonical, worktreesFolder } from "#server/project/worktree/folder.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

type ProjectReference = { readonly projectID: string }

/**
 * The strategy stored with a directory decides what may be done with it. `create` and `refresh`
 * store one for a copy, and `remove` demands one, so an original that `refresh` has registered
 * without a strategy can't be deleted here.
 */
export class ProjectCopy extends Context.Service<
  ProjectCopy,
  {
    /**
     * Makes a copy and returns its real path. Fails if the source belongs to another project or
     * the destination exists.
     */
    readonly create: (
      input: ProjectReference & ProjectCopyInput & { readonly sourceDirectory: string }
    ) => Effect.Effect<ProjectDirectory, CopyError>
    /** Deletes a copy. Refuses a directory that isn't registered as a copy of the project. */
    readonly remove: (input: ProjectReference & ProjectCopyRemoval) => Effect.Effect<void, CopyError>
    /** Registers copies that were made by hand, and removes directories that no longer exist. */
    readonly refresh: (input: ProjectReference) => Effect.Effect<void, CopyError>
  }
>()("@kestrune/ProjectCopy") {
  static readonly layer = Layer.effect(ProjectCopy, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: ProjectCopy,
    layer: ProjectCopy.layer,
    dependencies: [FSUtil.node, Git.node, InstanceStore.node, Project.node, ProjectDirectories.node, Trust.node]
  })
}

function* make() {
  const directories = yield* ProjectDirectories
  const fs = yield* FSUtil
  const instances = yield* InstanceStore
  const projects = yield* Project
  const trust = yield* Trust
  const strategies = [makeGitWorktreeStrategy(yield* Git)]

  // The default covers callers that name no strategy. An id that isn't in the list fails, whether
  // it comes from the input or from a registered directory.
  const strategyOf = Effect.fnUntraced(function* (strategy = "git_worktree") {
    return strategies.find(({ id }) => id === strategy) ?? (yield* new StrategyUnavailableError({ strategy }))
  })

  return ProjectCopy.of({
    create: Effect.fn("ProjectCopy.create")(function* ({ projectID, sourceDirectory, ...input }) {
      const strategy = yield* strategyOf(input.strategy)
      // Checked before `existingPath`, so that a missing source gets an error of its own instead
      // of `DirectoryUnavailableError`.
      if (!(yield* fs.isDir(sourceDirectory)))
        return yield* new SourceDirectoryNotFoundError({ directory: sourceDirectory })
      const { project, sandbox } = yield* projects.fromDirectory(yield* existingPath(sourceDirectory))
      // Otherwise the copy would be registered under one project but contain the files of another.
      if (project.id !== projectID) return yield* new InvalidDirectoryError({ directory: sourceDirectory })

      const destination = yield* destinationOf(projectID, input)
      if (yield* fs.existsSafe(destination)) return yield* new DestinationExistsError({ directory: destination })
      // From here on, the path that the strategy returns is used, not `destination`. They differ
      // if a parent folder is a symbolic link, and `refresh` compares with real paths.
      const { directory } = yield* strategy.create({ sourceDirectory, directory: destination })
      yield* trust.inherit({ from: sandbox, to: directory })
      // The whole effect is uninterruptible, so a cancelled request can't leave a new folder that
      // isn't registered.
      yield* directories.create({ projectID, directory, strategy: strategy.id, behavior: "replace" })
      return { directory, strategy: strategy.id }
    }, Effect.uninterruptible),

    remove: Effect.fn("ProjectCopy.remove")(function* ({ projectID, force = false, ...input }) {
      const directory = yield* canonical(input.directory)
      // A relative path counts as not registered, whatever it would resolve to.
      const entry = isAbsolute(input.directory) ? yield* directories.get({ projectID, directory }) : undefined
      if (entry?.strategy === undefined) return yield* new InvalidDirectoryError({ directory: input.directory })
      const strategy = yield* strategyOf(entry.strategy)
      // Without `force`, the removal may be refused, and then work in the copy must continue.
      if (force) yield* instances.disposeDirectory(directory)
      // If the folder is already gone, there is nothing for the strategy to delete, but the
      // registration below must still be removed.
      if (yield* fs.isDir(directory)) yield* strategy.remove({ directory, force })
      // Without `force`, this is the first disposal, and is reached only if the removal succeeded.
      // With `force`, it also covers an instance that was opened during the removal.
      yield* instances.disposeDirectory(directory)
      yield* projects.removeSandbox(projectID, directory)
    }, Effect.uninterruptible),

    refresh: Effect.fn("ProjectCopy.refresh")(function* ({ projectID }) {
      // One registered directory is enough to find its relatives, because a strategy lists the
      // original and all copies from any of them.
      for (const { directory } of yield* directories.list(projectID)) {
        if (!(yield* fs.isDir(directory))) {
          yield* projects.removeSandbox(projectID, directory)
          continue
        }
        for (const { id, list } of strategies) {
          // A directory outside of any repository has no relatives, and must not end the refresh
          // of the others. Errors with another tag do end it.
          const related = yield* Effect.catchTag(list(directory), "ProjectCopy.DirectoryUnavailableError", () =>
            Effect.succeed([])
          )
          // If a folder is no working tree any more, git finds the repository around it.
          if (!related.some((found) => found.directory === directory)) continue
          // For an original /p with a copy /q, this registers /p without a strategy and /q with
          // "git_worktree". If both were registered before, each is met twice, hence "replace".
          for (const found of related) {
            const strategy = found.type === "copy" ? id : undefined
            yield* directories.create({ projectID, directory: found.directory, strategy, behavior: "replace" })
          }
        }
      }
    })
  })
}

/**
 * Chooses the path of a new copy. With directory /w and name a, it is /w/a. With /w alone, it is
 * /w itself. With a name alone, it is that name in the project's worktrees folder, and with
 * neither, a generated name in there.
 */
const destinationOf = Effect.fnUntraced(function* (projectID: string, { directory, name }: ProjectCopyInput) {
  const parent = directory ?? (yield* worktreesFolder(projectID))
  const folderName = name ?? (directory === undefined ? Slug.create() : undefined)
  // A name must be a single path segment: `basename` turns a/b into b, which differs, so it is
  // refused. The three listed names equal their own `basename`, but would lead to the parent
  // itself or above it.
  const isValidName =
    folderName === undefined || (basename(folderName) === folderName && !["", ".", ".."].includes(folderName))
  // Joined before the check, so that the error can show the path. An empty segment leaves the
  // parent unchanged.
  const destination = join(parent, folderName ?? "")
  return isValidName && isAbsolute(parent) ? destination : yield* new InvalidDirectoryError({ directory: destination })
})

/**
 * One way of making copies. The `id` is stored with each copy, so after renaming it, `remove`
 * would fail for existing copies with `StrategyUnavailableError`.
 */
interface Strategy {
  readonly id: string
  /**
   * Returns the directory, because its real path may differ from the requested one.
   */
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

function makeGitWorktreeStrategy(git: Git["Service"]): Strategy {
  // Git finds the repository from any folder inside it, so a copy can also serve as the source of
  // another copy.
  const repositoryOf = Effect.fnUntraced(function* (directory: string) {
    return (yield* git.repo.discover(directory)) ?? (yield* new DirectoryUnavailableError({ directory }))
  })

  return {
    id: "git_worktree",
    create: Effect.fn("ProjectCopy.GitWorktree.create")(function* ({ sourceDirectory, directory }) {
      yield* git.worktree.create({ repository: yield* repositoryOf(sourceDirectory), directory })
      // Resolved only now, because a path that doesn't exist yet has no real path.
      return { directory: yield* existingPath(directory) }
    }),
    remove: Effect.fn("ProjectCopy.GitWorktree.remove")(function* ({ directory, force }) {
      // Git must not run in the folder that it deletes, so it runs in the shared git directory.
      const { commonDirectory } = yield* repositoryOf(directory)
      const repository = { worktree: commonDirectory, gitDirectory: commonDirectory }
      // Git tells only in its message that `--force` would help: for changed or untracked files,
      // and for submodules. These become an error of their own, so that the caller can ask and try
      // again. If `force` was already set, asking would lead nowhere, and git's error is passed
      // on.
      yield* Effect.mapError(git.worktree.remove({ repository, directory, force }), (error) =>
        !force && /use --force|containing submodules/.test(error.message)
          ? new ForceRequiredError({ message: error.message })
          : error
      )
    }),
    list: Effect.fn("ProjectCopy.GitWorktree.list")(function* (directory) {
      const found = yield* Effect.forEach(yield* git.worktree.list(yield* repositoryOf(directory)), (entry) =>
        Effect.match(existingPath(entry.directory), {
          // Git still lists a working tree whose folder was deleted by hand. An empty list drops
          // it without failing the others.
          onFailure: () => [],
          onSuccess: (path) => [{ directory: path, type: entry.kind === "main" ? "root" : "copy" } as const]
        })
      )
      // Each entry gave a list of one or none: [[a], [], [b]] becomes [a, b].
      return found.flat()
    })
  }
}

/** Returns the real path of a directory, or fails if it doesn't exist. */
const existingPath = (directory: string) =>
  Effect.tryPromise({ try: () => realPath(directory), catch: () => new DirectoryUnavailableError({ directory }) })

const directoryField = { directory: Schema.String }

class SourceDirectoryNotFoundError extends Schema.TaggedError<SourceDirectoryNotFoundError>()(
  "ProjectCopy.SourceDirectoryNotFoundError",
  directoryField
) {
  override get message() {
    return `Project copy source not found: ${this.directory}`
  }
}

class DestinationExistsError extends Schema.TaggedError<DestinationExistsError>()(
  "ProjectCopy.DestinationExistsError",
  directoryField
) {
  override get message() {
    return `Project copy destination already exists: ${this.directory}`
  }
}

/**
 * `refresh` catches this error by its tag, so the two strings must stay equal.
 */
class DirectoryUnavailableError extends Schema.TaggedError<DirectoryUnavailableError>()(
  "ProjectCopy.DirectoryUnavailableError",
  directoryField
) {
  override get message() {
    return `Project copy directory unavailable: ${this.directory}`
  }
}

/**
 * Stands for three cases: a source of another project, a directory that isn't registered as a
 * copy, and a destination with an unsuitable name or a relative parent.
 */
class InvalidDirectoryError extends Schema.TaggedError<InvalidDirectoryError>()(
  "ProjectCopy.InvalidDirectoryError",
  directoryField
) {
  override get message() {
    return `Invalid project copy directory: ${this.directory}`
  }
}

class StrategyUnavailableError extends Schema.TaggedError<StrategyUnavailableError>()(
  "ProjectCopy.StrategyUnavailableError",
  { strategy: Schema.String }
) {
  override get message() {
    return `Project copy strategy unavailable: ${this.strategy}`
  }
}

/** The copy contains uncommitted changes. */
class ForceRequiredError extends Schema.TaggedError<ForceRequiredError>()("ProjectCopy.ForceRequiredError", {
  message: Schema.String
}) {}

export type CopyError =
  | SourceDirectoryNotFoundError
  | DestinationExistsError
  | DirectoryUnavailableError
  | InvalidDirectoryError
  | StrategyUnavailableError
  | ForceRequiredError
  | GitError
