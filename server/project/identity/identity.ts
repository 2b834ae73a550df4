// Finds the project of a directory. All clones and working trees of a repository share one identifier.

import { dirname, join, parse } from "node:path"
import { Context, Effect, Layer } from "effect"
import type { ProjectDirectory } from "#common/records/project.ts"
import { Git } from "#server/project/git/git.ts"
import type { Repository } from "#server/project/git/repository.ts"
import { ProjectDirectories } from "#server/project/identity/directories.ts"
import { normalizeRemote } from "#server/project/identity/remote-address.ts"
import { globalID } from "#server/project/identity/table.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Hash } from "#server/runtime/hash.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface Resolution {
  readonly id: string
  /** The identifier that is stored in the repository. */
  readonly previous?: string
  /** The root of the working tree, or of the file system if there is no repository. */
  readonly directory: string
  /** `store` is the git directory that all working trees share. */
  readonly vcs?: { readonly type: "git"; readonly store: string }
}

export class ProjectIdentity extends Context.Service<
  ProjectIdentity,
  {
    readonly resolve: (directory: string) => Effect.Effect<Resolution>
    /** Stores the identifier in the repository, so that it stays the same if the remote is removed. */
    readonly commit: (input: { readonly store: string; readonly id: string }) => Effect.Effect<void>
    readonly directories: (input: { readonly projectID: string }) => Effect.Effect<readonly ProjectDirectory[]>
  }
>()("@kestrune/ProjectIdentity") {
  static readonly layer = Layer.effect(ProjectIdentity, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: ProjectIdentity,
    layer: ProjectIdentity.layer,
    dependencies: [FSUtil.node, Git.node, ProjectDirectories.node]
  })
}

function* make() {
  const directories = yield* ProjectDirectories
  const fs = yield* FSUtil
  const git = yield* Git

  const resolve = Effect.fn("Project.resolve")(function* (directory: string): Effect.fn.Return<Resolution> {
    const noRepository = { id: globalID, directory: parse(directory).root }
    const [marker] = yield* fs.up({ targets: [".git"], start: directory })
    if (marker === undefined) return noRepository
    const [repository, remote] = yield* Effect.all([git.repo.discover(directory), git.remote.get(directory)], {
      concurrency: 2
    })
    // If git can't read a repository, for instance during a sync or because git is missing, its last known project is
    // used.
    const known = repository?.worktree === dirname(marker) ? undefined : yield* directories.projectOf(dirname(marker))
    if (known !== undefined && known !== globalID) return { id: known, directory: dirname(marker) }
    if (repository === undefined) return noRepository

    const store = repository.commonDirectory
    const previous = (yield* Effect.orElseSucceed(fs.readFileString(idFile(store)), () => "")).trim() || undefined
    const id = yield* identify(repository, remote, previous)
    return { id, ...(previous && { previous }), directory: repository.worktree, vcs: { type: "git", store } }
  })

  /**
   * The identifier comes from the remote's address, which all clones share. Without a remote, a stored identifier is
   * used, and else the first commit.
   */
  const identify = Effect.fnUntraced(function* (repository: Repository, remote = "", stored: string | undefined) {
    const address = normalizeRemote(remote)
    if (address !== undefined) return Hash.fast(`git-remote:${address}`)
    return stored ?? (yield* git.history.rootCommits(repository))[0] ?? globalID
  })

  return ProjectIdentity.of({
    resolve,
    commit: Effect.fn("Project.commit")(({ store, id }) =>
      Effect.catch(fs.writeWithDirs(idFile(store), id), (error) =>
        Effect.logWarning("project identifier not stored", { id, error: error.message })
      )
    ),
    directories: Effect.fn("Project.directories")(({ projectID }) => directories.list(projectID))
  })
}

const idFile = (store: string) => join(store, "kestrune")
