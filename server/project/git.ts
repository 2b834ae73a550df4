// Git, as the project room asks it.

import { Context, Effect } from "effect"
import { type AppProcessError } from "#server/runtime/child-process.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface Repository {
  /** Root of the working tree. */
  readonly worktree: string
  /** The git directory that all working trees of the repository share. */
  readonly store: string
}

export class Git extends Context.Service<
  Git,
  {
    /** The repository that contains a directory, if there is one. */
    readonly discover: (directory: string) => Effect.Effect<Repository | undefined, AppProcessError>
    readonly remote: (repository: Repository) => Effect.Effect<string | undefined, AppProcessError>
    readonly rootCommits: (repository: Repository) => Effect.Effect<ReadonlyArray<string>, AppProcessError>
  }
>()("@kestrune/Git") {
  static readonly node = LayerNode.unbound(Git)
}
