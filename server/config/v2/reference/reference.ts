// The reference folders of a location, which its agents may read: local folders, and copies of git repositories.

import { Cause, Context, Effect, Layer } from "effect"
import { withoutAbsent } from "#common/json.ts"
import { Event } from "#common/records/event.ts"
import type { ReferenceInfo, ReferenceSource } from "#common/records/v2/reference.ts"
import { type CachedRepository, cacheFolder, RepositoryCache } from "#server/config/v2/reference/cache.ts"
import { isBranchName, parseRemote } from "#server/config/v2/reference/repository.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"

/**
 * Changes made here become visible in `ReferenceV2.list` only after `finalize` has turned the
 * sources into infos.
 */
export interface ReferenceDraft {
  /** Adds a source, or replaces the one with the same name. */
  readonly add: (name: string, source: ReferenceSource) => void
  readonly remove: (name: string) => void
  readonly list: () => readonly (readonly [name: string, source: ReferenceSource])[]
}

export class ReferenceV2 extends Context.Service<
  ReferenceV2,
  Registry<ReferenceDraft> & {
    /** Lists all references. Repositories are included before their copy is complete. */
    readonly list: () => Effect.Effect<readonly ReferenceInfo[]>
  }
>()("@kestrune/v2/Reference") {
  static readonly layer = Layer.effect(ReferenceV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: ReferenceV2,
    layer: ReferenceV2.layer,
    dependencies: [EventV2.node, Location.node, RepositoryCache.node]
  })
}

function* make() {
  const cache = yield* RepositoryCache
  const events = yield* EventV2
  const location = yield* Location
  // The layer's scope. Repository updates run in it, so they outlive the rebuild that starts them
  // and are interrupted when the layer closes.
  const scope = yield* Effect.scope
  // Replaced as a whole at the end of each rebuild and never changed in place, so a list that a
  // caller already holds stays as it was.
  let references: readonly ReferenceInfo[] = []

  const { transform, reload } = State.create({
    initial: () => new Map<string, ReferenceSource>(),
    draft: (sources): ReferenceDraft => ({
      // A Map keeps the position of an existing key, so a replaced source stays where the first
      // one with that name was.
      add: (name, source) => void sources.set(name, source),
      remove: (name) => void sources.delete(name),
      list: () => [...sources]
    }),
    finalize: Effect.fnUntraced(function* ({ list }) {
      const found = yield* Effect.forEach(list(), ([name, source]) => toReferenceInfo(name, source))
      // Sources that name no usable repository came back as undefined and are dropped here.
      references = found.filter((reference) => reference !== undefined)
    }),
    announce: events.publish(Event.ReferenceUpdated, {}, { location })
  })

  // Never fails: a source that can't be used is logged and gives undefined, so one bad entry
  // doesn't stop the others from being listed.
  const toReferenceInfo = Effect.fnUntraced(function* (name: string, source: ReferenceSource) {
    const { description, hidden } = source
    const fields = { name, ...withoutAbsent({ description, hidden }), source }
    if (source.type === "local") return { ...fields, path: source.path }
    const repository = toRepository(source)
    if (repository === undefined) {
      return yield* Effect.as(Effect.logInfo("a reference names no repository", { name }), undefined)
    }
    // Forked, so that a slow clone doesn't hold up the rebuild. The path can be returned at once
    // because `cacheFolder` derives it from the repository and branch alone. Each rebuild starts
    // an update for each git source again.
    yield* Effect.forkIn(refresh(name, repository), scope)
    return { ...fields, path: cacheFolder(repository) }
  })

  // Catches defects as well as errors, since nobody waits for this fiber. After a failure the
  // reference stays in the list, and the next rebuild tries again. An interruption is expected
  // when the location closes, so it isn't logged.
  const refresh = (name: string, repository: CachedRepository) =>
    Effect.catchCause(cache.ensure({ ...repository, refresh: true }), (cause) =>
      Cause.hasInterruptsOnly(cause)
        ? Effect.void
        : Effect.logWarning("failed to materialize reference", {
            name,
            // The full address may contain a password.
            repository: repository.reference.label,
            cause: errorMessage(Cause.squash(cause))
          })
    )

  return ReferenceV2.of({ transform, reload, list: () => Effect.sync(() => references) })
}

/**
 * Gives undefined both for an invalid branch name and for an address that `parseRemote` rejects by
 * throwing. A missing branch is valid and stays undefined, which selects the default branch.
 */
function toRepository({ repository, branch }: ReferenceSource & { readonly type: "git" }) {
  if (branch !== undefined && !isBranchName(branch)) return undefined
  try {
    return { reference: parseRemote(repository), branch }
  } catch {
    return undefined
  }
}
