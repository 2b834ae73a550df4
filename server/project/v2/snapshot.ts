// The snapshots of a location's folder.

import { parse } from "node:path"
import { Context, Effect, Layer } from "effect"
import { worktreeOf } from "#server/project/snapshot/capture/store.ts"
import { Snapshot } from "#server/project/snapshot/snapshot.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

export class SnapshotV2 extends Context.Service<
  SnapshotV2,
  Snapshot["Service"] & {
    readonly directory: string
    /** Steps record their changed files relative to this folder. */
    readonly root: string
  }
>()("@kestrune/v2/Snapshot") {
  static readonly layer = Layer.effect(SnapshotV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: SnapshotV2,
    layer: SnapshotV2.layer,
    dependencies: [InstanceStore.node, Location.node, Snapshot.node]
  })
}

function* make() {
  const instances = yield* InstanceStore
  const { directory, project } = yield* Location
  const snapshots = yield* Snapshot
  const inLocation = <A, E>(operation: Effect.Effect<A, E>) => instances.provide({ directory }, operation)

  return SnapshotV2.of({
    directory,
    root: worktreeOf(project.directory === parse(project.directory).root ? "/" : project.directory, directory),
    isEnabled: () => inLocation(snapshots.isEnabled()),
    prepare: () => inLocation(snapshots.prepare()),
    track: () => inLocation(snapshots.track()),
    renew: (capture) => inLocation(snapshots.renew(capture)),
    changedSince: (capture) => inLocation(snapshots.changedSince(capture)),
    followTexts: (since, report) => inLocation(snapshots.followTexts(since, report)),
    readTexts: (hash, files) => inLocation(snapshots.readTexts(hash, files)),
    patch: (since) => inLocation(snapshots.patch(since)),
    separate: (patch, known) => inLocation(snapshots.separate(patch, known)),
    revert: (patches, remember) => inLocation(snapshots.revert(patches, remember)),
    restore: (undo) => inLocation(snapshots.restore(undo)),
    beyond: (files) => inLocation(snapshots.beyond(files)),
    canRevert: (file) => inLocation(snapshots.canRevert(file)),
    diff: (patch) => inLocation(snapshots.diff(patch)),
    diffFull: (from, to, files) => inLocation(snapshots.diffFull(from, to, files))
  })
}
