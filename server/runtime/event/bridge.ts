// The event bus for services of directory instances. Adds the instance's location to every event, and copies all events
// to the global bus.

import { Context, Effect, Layer } from "effect"
import { versionedType } from "#common/records/event.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import { type EventBus, EventV2 } from "#server/runtime/event/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { InstanceRef, WorkspaceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class EventV2Bridge extends Context.Service<EventV2Bridge, EventBus>()("@kestrune/EventV2Bridge") {
  static readonly layer = Layer.effect(EventV2Bridge, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: EventV2Bridge,
    layer: EventV2Bridge.layer,
    dependencies: [EventV2.node]
  })
}

function* make() {
  const bus = yield* EventV2
  // Listening on the bus itself also copies events that are published without the bridge. Closing
  // the layer's scope runs the operation that listen returned.
  yield* Effect.acquireRelease(bus.listen(copyToGlobalBus), (stop) => stop)

  return EventV2Bridge.of({
    ...bus,
    // Replaces only this method; the others come unchanged from the bus.
    publish: (definition, data, options) =>
      Effect.withFiber((fiber) => {
        // Read from the publishing fiber at each call, so one bridge can serve many directories.
        const instance = fiber.getRef(InstanceRef)
        // A location in the options is kept whole, without filling its gaps from the instance.
        if (instance === undefined || options?.location !== undefined) return bus.publish(definition, data, options)
        const { directory, worktree, project } = instance
        const workspaceID = fiber.getRef(WorkspaceRef)
        // The two directories can differ: an instance in "/top/a" with the worktree "/top" gives
        // "/top/a" here and "/top" in the project.
        const location = {
          directory,
          ...(workspaceID !== undefined && { workspaceID }),
          project: { id: project.id, directory: worktree }
        }
        return bus.publish(definition, data, { ...options, location })
      })
  })
}

/** Synchronous, so that the "sync" copy for other servers directly follows its event. */
const copyToGlobalBus = ({ id, type, data, durable, location }: PublishedEvent) =>
  Effect.withFiber<void>((fiber) => {
    const instance = fiber.getRef(InstanceRef)
    // The event's own location comes first, as the fiber that runs this listener may belong to
    // another instance than the publisher.
    const directory = location?.directory ?? instance?.directory
    const project = location?.project?.id ?? instance?.project.id
    const workspace = fiber.getRef(WorkspaceRef) ?? location?.workspaceID
    const place = {
      ...(directory !== undefined && { directory }),
      ...(project !== undefined && { project }),
      ...(workspace !== undefined && { workspace })
    }
    GlobalBus.emit({ ...place, payload: { id, type, properties: data } })
    // Live events have no sequence number, so they get no copy. For a durable one,
    // "message.removed" in version 1 is sent as "message.removed.1".
    if (durable !== undefined) {
      const { aggregateID, seq, version } = durable
      const syncEvent = { id, type: versionedType(type, version), seq, aggregateID, data }
      GlobalBus.emit({ ...place, payload: { type: "sync", syncEvent } })
    }
    return Effect.void
  })
