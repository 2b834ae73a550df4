// The event bus. A durable event is in the database, with what its projectors wrote, before anybody hears of it.

import { Context, Effect } from "effect"
import { type EventData, type EventDefinition } from "#common/event.ts"
import { type JsonRecord } from "#common/json.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface EventLocation {
  readonly directory: string
  readonly workspaceID?: string
  readonly project?: { readonly id: string; readonly directory: string }
}

export interface PublishedEvent<Data = unknown> {
  readonly id: string
  readonly metadata?: JsonRecord
  readonly type: string
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: EventLocation
  readonly data: Data
}

export interface PublishOptions {
  readonly id?: string
  readonly metadata?: JsonRecord
  readonly location?: EventLocation
}

export interface EventBus {
  /** Returns when every listener has had the event. Inside an open transaction, listeners get it after the commit. */
  readonly publish: <Definition extends EventDefinition>(
    definition: Definition,
    data: EventData<Definition>,
    options?: PublishOptions
  ) => Effect.Effect<PublishedEvent<EventData<Definition>>>
  /** Calls the listener with every event until the returned operation is run. */
  readonly listen: (listener: (event: PublishedEvent) => Effect.Effect<void>) => Effect.Effect<Effect.Effect<void>>
  /** Registers what writes the tables that follow from an event; it runs in the transaction that stores the event. */
  readonly project: <Definition extends EventDefinition>(
    definition: Definition,
    projector: (event: PublishedEvent<EventData<Definition>>) => Effect.Effect<void>
  ) => Effect.Effect<void>
  /** Deletes the stored events of an aggregate. */
  readonly remove: (aggregateID: string) => Effect.Effect<void>
}

export class EventV2 extends Context.Service<EventV2, EventBus>()("@kestrune/Event") {
  static readonly node = LayerNode.unbound(EventV2)
}
