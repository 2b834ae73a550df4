// The event bus as the services of a directory instance use it: every event carries the instance's place.

import { Context } from "effect"
import { type EventBus } from "#server/runtime/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class EventV2Bridge extends Context.Service<EventV2Bridge, EventBus>()("@kestrune/EventV2Bridge") {
  static readonly node = LayerNode.unbound(EventV2Bridge)
}
