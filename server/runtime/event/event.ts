// The event bus. A durable event is in the database, with what its projectors wrote, before anybody hears of it.

import { Cause, Context, Effect, Layer, Schema } from "effect"
import { type EventData, type EventDefinition, versionedType } from "#common/event.ts"
import { generateID } from "#common/identifier.ts"
import { Database, joiningTransaction } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

interface EventLocation {
  readonly directory: string
  readonly workspaceID?: string
  readonly project?: { readonly id: string; readonly directory: string }
}

export interface PublishedEvent<Data = unknown> {
  readonly id: string
  readonly type: string
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: EventLocation
  readonly data: Data
}

export interface PublishOptions {
  readonly location?: EventLocation
}

export interface EventBus {
  /**
   * Returns when every listener has had the event. In an open transaction it returns before: listeners get the event
   * after the commit. What a listener publishes comes after what it was told.
   */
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

/** A defect: the event does not fit its definition. */
class InvalidDurableEvent extends Schema.TaggedError<InvalidDurableEvent>()("EventV2.InvalidDurableEvent", {
  type: Schema.String,
  message: Schema.String
}) {}

type Listener = (event: PublishedEvent) => Effect.Effect<void>
type Projector = (event: PublishedEvent<any>) => Effect.Effect<void>

export class EventV2 extends Context.Service<EventV2, EventBus>()("@kestrune/Event") {
  static readonly layer = Layer.effect(EventV2, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: EventV2,
    layer: EventV2.layer,
    dependencies: [Database.node]
  })
}

function* make() {
  const { db } = yield* Database
  const projectors = new Map<string, ReadonlyArray<Projector>>()
  let listeners: ReadonlyArray<Listener> = []

  /** What is stored has happened, whatever a listener makes of it. A live event fails with its listener. */
  const tell = (event: PublishedEvent) => (listener: Listener) =>
    event.durable === undefined
      ? listener(event)
      : Effect.catchCause(listener(event), (cause) =>
          Effect.logError("Event listener failed", {
            eventID: event.id,
            eventType: event.type,
            cause: Cause.pretty(cause)
          })
        )
  /** Outside of a transaction that is at once. */
  const announce = (event: PublishedEvent) =>
    db.afterCommit(Effect.suspend(() => Effect.forEach(listeners, tell(event), { discard: true })))

  const store = Effect.fnUntraced(function* <Data>(
    event: PublishedEvent<Data>,
    aggregateID: string,
    version: number,
    json: string
  ) {
    const [next] = yield* db<{ seq: number }>`
      INSERT INTO event_sequence (aggregate_id, seq) VALUES (${aggregateID}, 0)
      ON CONFLICT (aggregate_id) DO UPDATE SET seq = seq + 1 RETURNING seq`
    const seq = next!.seq
    const stored = { ...event, durable: { aggregateID, seq, version } }
    // First of all, since a projector may publish too.
    yield* announce(stored)
    for (const projector of projectors.get(event.type) ?? []) yield* projector(stored)
    yield* db`
      INSERT INTO event (id, aggregate_id, seq, type, data)
      VALUES (${event.id}, ${aggregateID}, ${seq}, ${versionedType(event.type, version)}, ${json})`
    return stored
  }, joiningTransaction(db))

  return EventV2.of({
    publish: (definition, data, options) =>
      Effect.suspend(() => {
        const { type, durable } = definition
        const event = { id: generateID("event"), ...options, type, data }
        if (durable === undefined) return Effect.as(announce(event), event)
        const aggregateID = (data as Record<string, unknown>)[durable.aggregate]
        if (typeof aggregateID !== "string") {
          const message = `Expected string aggregate field ${durable.aggregate}`
          return Effect.die(new InvalidDurableEvent({ type, message }))
        }
        return Effect.orDie(store(event, aggregateID, durable.version, toJson(definition, data)))
      }).pipe(Effect.uninterruptible),

    listen: (listener) =>
      Effect.sync(() => {
        listeners = [...listeners, listener]
        return Effect.sync(() => {
          listeners = listeners.filter((other) => other !== listener)
        })
      }),

    project: ({ type }, projector) =>
      Effect.sync(() => {
        projectors.set(type, [...(projectors.get(type) ?? []), projector])
      }),

    remove: (aggregateID) =>
      Effect.andThen(
        db`DELETE FROM event WHERE aggregate_id = ${aggregateID}`,
        db`DELETE FROM event_sequence WHERE aggregate_id = ${aggregateID}`
      ).pipe(db.withTransaction, Effect.orDie, Effect.asVoid)
  })
}

const encoders = new WeakMap<EventDefinition, (data: unknown) => unknown>()

/** Data that its schema refuses is a defect. */
const toJson = (definition: EventDefinition, data: unknown) => {
  let encode = encoders.get(definition)
  if (encode === undefined) {
    encode = Schema.encodeUnknownSync(Schema.toCodecJson(definition.data as Schema.Codec<unknown>))
    encoders.set(definition, encode)
  }
  return JSON.stringify(encode(data))
}
