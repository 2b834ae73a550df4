// Maintains read-only copies of foreign repositories: the newest state of one branch, without its history.

import { randomUUID } from "node:crypto"
import { mkdir, rm } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Effect, Layer } from "effect"
import { move } from "#common/node/file-in-use.ts"
import {
  type CachedRepository,
  cacheFolder,
  CacheOperationError,
  CloneFailedError,
  FetchFailedError,
  LockFailedError,
  RepositoryCache,
  ResetFailedError
} from "#server/config/v2/reference/cache.ts"
import type { RepositoryReference } from "#server/config/v2/reference/repository.ts"
import { gitOutput } from "#server/project/git/run.ts"
import { Flock, FlockError } from "#server/runtime/file/directory-lock.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** The address comes from a project's settings, and some of git's transports run programs. */
const environment = { GIT_ALLOW_PROTOCOL: "http:https:ssh:git" }

function clone({ reference, branch }: CachedRepository, folder: string) {
  const staging = `${folder}.${randomUUID()}`
  const branchArgs = branch === undefined ? [] : [`--branch=${branch}`]
  const args = ["clone", "--quiet", "--depth=1", "--no-tags", ...branchArgs, "--", reference.remote, staging]
  return Effect.gen(function* () {
    yield* tryFileOperation(reference, () => mkdir(dirname(folder), { recursive: true }))
    yield* Effect.mapError(
      gitOutput(args, { cwd: dirname(folder), environment }),
      toRepositoryError(CloneFailedError, reference)
    )
    yield* tryFileOperation(reference, () => move(staging, folder))
  }).pipe(Effect.ensuring(Effect.promise(() => rm(staging, { recursive: true, force: true }).catch(() => {}))))
}

const update = Effect.fnUntraced(function* ({ reference, branch = "HEAD" }: CachedRepository, cwd: string) {
  // Leftover locks of a killed process would block every later update. We hold the lock of this copy, so nobody uses
  // them.
  const leftoverLocks = ["index.lock", "shallow.lock"].map((name) => join(cwd, ".git", name))
  yield* tryFileOperation(reference, () => Promise.all(leftoverLocks.map((file) => rm(file, { force: true }))))
  const fetch = gitOutput(["fetch", "--quiet", "--depth=1", "--no-tags", "origin", branch], { cwd, environment })
  yield* Effect.mapError(fetch, toRepositoryError(FetchFailedError, reference))
  const reset = gitOutput(["reset", "--quiet", "--hard", "FETCH_HEAD"], { cwd })
  yield* Effect.mapError(reset, toRepositoryError(ResetFailedError, reference))
})

/** Git's messages contain the address, which may include a password. */
const toRepositoryError =
  <Failure>(
    Kind: new (fields: { readonly repository: string; readonly message: string }) => Failure,
    { label, remote }: RepositoryReference
  ) =>
  ({ message }: Error) =>
    new Kind({ repository: label, message: message.replaceAll(remote, label) })

const tryFileOperation = (reference: RepositoryReference, work: () => Promise<unknown>) =>
  Effect.tryPromise({ try: work, catch: (cause) => toRepositoryError(CacheOperationError, reference)(cause as Error) })

const layer = Layer.succeed(RepositoryCache, {
  ensure: Effect.fn("RepositoryCache.ensure")((input) => {
    const folder = cacheFolder(input)
    const work = Effect.gen(function* () {
      if (!(yield* Effect.promise(() => isDirectory(folder)))) yield* clone(input, folder)
      else if (input.refresh) yield* update(input, folder)
    })
    return Effect.mapError(Flock.withLock(`repository:${folder}`, work), (error) =>
      error instanceof FlockError ? toRepositoryError(LockFailedError, input.reference)(error) : error
    )
  })
})

export const repositoryCache = LayerNode.makeGlobalNode({ service: RepositoryCache, layer })
