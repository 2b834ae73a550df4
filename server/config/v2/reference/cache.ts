// The cache of reference repositories. `project/` implements it, since this folder can't import git.

import { join } from "node:path"
import { Context, type Effect, Schema } from "effect"
import type { RepositoryReference } from "#server/config/v2/reference/repository.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const fields = { repository: Schema.String, message: Schema.String, cause: Schema.optionalKey(Schema.Defect()) }

export class CloneFailedError extends Schema.TaggedError<CloneFailedError>()("CloneFailedError", fields) {}
export class FetchFailedError extends Schema.TaggedError<FetchFailedError>()("FetchFailedError", fields) {}
export class ResetFailedError extends Schema.TaggedError<ResetFailedError>()("ResetFailedError", fields) {}
export class LockFailedError extends Schema.TaggedError<LockFailedError>()("LockFailedError", fields) {}
export class CacheOperationError extends Schema.TaggedError<CacheOperationError>()("CacheOperationError", fields) {}

type RepositoryError = CloneFailedError | FetchFailedError | ResetFailedError | LockFailedError | CacheOperationError

export interface CachedRepository {
  readonly reference: RepositoryReference
  /** The default branch is used if this is undefined. */
  readonly branch?: string | undefined
}

export class RepositoryCache extends Context.Service<
  RepositoryCache,
  {
    /** Clones the repository unless there is a copy. With `refresh`, an existing copy is updated. */
    readonly ensure: (input: CachedRepository & { readonly refresh: boolean }) => Effect.Effect<void, RepositoryError>
  }
>()("@kestrune/RepositoryCache") {
  static readonly node = LayerNode.unbound(RepositoryCache, "global")
}

/** Returns the folder for a repository's copy. Each branch has its own, and none is inside of another. */
export function cacheFolder({ reference: { host, segments }, branch = "" }: CachedRepository) {
  const names = [host, ...segments, branch].filter(Boolean)
  const readableName = names.join("-").replace(/[^\p{L}\p{N}._-]+/gu, "-")
  return join(Path.repos, `${readableName.slice(0, 60)}-${Hash.fast(JSON.stringify(names)).slice(0, 12)}`)
}
