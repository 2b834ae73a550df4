// The event bus. A durable event is stored in the database, together with the changes of its projectors, before
// listeners get it.

import { Cause, Context, Effect, Layer, Stream } from "effect"
import { generateID } from "#common/identifier.ts"
import { type EventData, type EventDefinition, versionedType } from "#common/records/event.ts"
import { Database, joinTransaction } from "#server/runtime/database/database.ts"
import { deleteEvents, detachAttachments, storeAttachments } from "#server/runtime/event/attachment.ts"
import type { PublishedEvent, SerializedEvent } from "#server/runtime/event/envelope.ts"
import {
  codecOf,
  definitionOf,
  type DurableDefinition,
  durableEvents,
  InvalidDurableEvent,
  isDurable
} from "#server/runtime/event/registry.ts"
import { findDuplicate, followAggregate, judgeCopy } from "#server/runtime/event/stored.ts"
import { makeSubscriptions, type SubscriberOverflow } from "#server/runtime/event/subscription.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

export interface PublishOptions extends Partial<Pick<PublishedEvent, "id" | "metadata" | "location">> {
  /** Runs in the transaction that stores the event. Only for durable events. */
  readonly commit?: (seq: number) => Effect.Effect<void>
  /** Only stores the event. Listeners get it when `announce` is called. */
  readonly isQuiet?: boolean
}

/** The owner for whom another server's event was copied, if any. */
type CopyOwner = Pick<ReplayOptions, "ownerID">

interface ReplayOptions {
  /** Skips events of aggregates that belong to another owner. */
  readonly ownerID?: string
  /** Refuses them instead. */
  readonly strictOwner?: boolean
  /** Also sends the event to listeners and subscribers. */
  readonly publish?: boolean
}

export interface EventBus {
  /**
   * Returns after all listeners have run. In an open transaction, returns earlier: listeners then get the event after
   * the commit. Events that a listener publishes come after the one it was called with.
   */
  readonly publish: <Definition extends EventDefinition>(
    definition: Definition,
    data: EventData<Definition>,
    options?: PublishOptions
  ) => Effect.Effect<PublishedEvent<EventData<Definition>>>
  /** Sends an event that was published with `isQuiet` to listeners, after the commit of an open transaction. */
  readonly announce: (event: PublishedEvent) => Effect.Effect<void>
  /** Calls the listener with every event until the returned effect is run. */
  readonly listen: (listener: (event: PublishedEvent) => Effect.Effect<void>) => Effect.Effect<Effect.Effect<void>>
  /**
   * Registers a projector, which updates other tables in the transaction that stores the event. Its event contains
   * references in place of long attachments. `copy` is set if the event was copied from another server.
   */
  readonly project: <Definition extends EventDefinition>(
    definition: Definition,
    projector: (event: PublishedEvent<EventData<Definition>>, copy: CopyOwner | undefined) => Effect.Effect<void>
  ) => Effect.Effect<void>
  /** The streams below contain the events from the moment they are run, and end when the bus is closed. */
  readonly subscribe: <Definition extends EventDefinition>(
    definition: Definition
  ) => Stream.Stream<PublishedEvent<EventData<Definition>>>
  readonly all: () => Stream.Stream<PublishedEvent>
  /** Fails if the reader falls behind by more than `capacity` events. */
  readonly allBounded: (capacity: number) => Stream.Stream<PublishedEvent, SubscriberOverflow>
  /** The events of an aggregate after a sequence number: first the stored ones, then new ones. */
  readonly durable: (from: { readonly aggregateID: string; readonly after?: number }) => Stream.Stream<PublishedEvent>
  /** Copies an event of another server. Ignores one that is stored already, and dies if it contradicts the log. */
  readonly replay: (event: SerializedEvent, options?: ReplayOptions) => Effect.Effect<void>
  /** Copies successive events of one aggregate and returns its id. If one fails, those before it stay stored. */
  readonly replayAll: (events: readonly SerializedEvent[], options?: ReplayOptions) => Effect.Effect<string | undefined>
  /** Sets an effect that runs before an event of unknown type is copied. It can load more event definitions. */
  readonly whenUnknown: (load: Effect.Effect<unknown>) => Effect.Effect<void>
  /** Sets the owner whose events are copied from now on; without one, the next copy does. Returns the former owner. */
  readonly claim: (aggregateID: string, ownerID: string | undefined) => Effect.Effect<string | undefined>
  /** Marks an owner whose aggregates are written on another server. Here they only accept copies. */
  readonly followOwner: (ownerID: string) => Effect.Effect<void>
  /** Deletes the stored events of an aggregate. */
  readonly remove: (aggregateID: string) => Effect.Effect<void>
}

interface CommitOptions {
  readonly copy?: SerializedEvent & ReplayOptions
  readonly hook?: PublishOptions["commit"]
  readonly isQuiet?: boolean
}

type Listener = (event: PublishedEvent) => Effect.Effect<void>
type Projector = (event: PublishedEvent<any>, copy: CopyOwner | undefined) => Effect.Effect<void>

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
  const projectors = new Map<string, readonly Projector[]>()
  const followedOwners = new Set<string | null>()
  let listeners: readonly Listener[] = []
  const subscriptions = makeSubscriptions<PublishedEvent>()
  /** Sends the aggregate id of each newly stored event. */
  const commits = makeSubscriptions<string>()
  yield* Effect.addFinalizer(() =>
    Effect.sync(() => {
      subscriptions.end()
      commits.end()
    })
  )

  /** A listener's error is only logged if the event is durable, and so stored already. Otherwise publishing fails. */
  const callListener = (event: PublishedEvent) => (listener: Listener) =>
    event.durable === undefined
      ? listener(event)
      : Effect.catchCause(listener(event), (cause) =>
          Effect.logError("Event listener failed", {
            eventID: event.id,
            eventType: event.type,
            cause: Cause.pretty(cause)
          })
        )
  const announce = (event: PublishedEvent) =>
    Effect.andThen(
      Effect.suspend(() => Effect.forEach(listeners, callListener(event), { discard: true })),
      Effect.sync(() => subscriptions.send(event))
    )

  /**
   * Stores an event with the next sequence number of its aggregate, and runs its projectors. A copy of another server's
   * event keeps its number. Returns undefined for a copy that is stored already.
   */
  const commit = Effect.fnUntraced(function* <Data>(
    event: PublishedEvent<Data>,
    definition: DurableDefinition,
    { copy, hook, isQuiet = copy !== undefined && !copy.publish }: CommitOptions = {}
  ) {
    const { aggregate, version } = definition.durable
    const type = versionedType(event.type, version)
    const refuse = (message: string) => Effect.die(new InvalidDurableEvent({ type: event.type, message }))

    const aggregateID = (event.data as Record<string, unknown>)[aggregate]
    if (typeof aggregateID !== "string") return yield* refuse(`Expected string aggregate field ${aggregate}`)
    if (copy !== undefined && copy.aggregateID !== aggregateID) {
      return yield* refuse(`Aggregate mismatch: expected ${copy.aggregateID}, got ${aggregateID}`)
    }
    const { detached, attachments } = definition.durable.hasAttachments
      ? detachAttachments(event.data)
      : { detached: event.data, attachments: new Map<string, Uint8Array>() }
    const json = JSON.stringify(codecOf(definition).encode(detached))

    const verdict = copy === undefined ? "next" : yield* judgeCopy(db, copy, json)
    if (verdict === "known") return undefined
    if (verdict !== "next") return yield* refuse(verdict.refusal)

    const [next] = yield* db<{ seq: number; owner_id: string | null }>`
      INSERT INTO event_sequence (aggregate_id, seq, owner_id) VALUES (${aggregateID}, 0, ${copy?.ownerID ?? null})
      ON CONFLICT (aggregate_id) DO UPDATE SET seq = seq + 1, owner_id = coalesce(owner_id, excluded.owner_id)
      RETURNING seq, owner_id`
    const { seq, owner_id } = next!
    if (copy === undefined && followedOwners.has(owner_id)) {
      return yield* refuse(`Aggregate ${aggregateID} is written on another server, for ${owner_id}`)
    }
    const stored = { ...event, durable: { aggregateID, seq, version } }

    // Scheduled before the projectors run, because events that they publish have to come later.
    const signalCommit = Effect.sync(() => commits.send(aggregateID))
    yield* db.afterCommit(isQuiet ? signalCommit : Effect.andThen(signalCommit, announce(stored)))
    yield* storeAttachments(db, attachments)
    for (const projector of projectors.get(event.type) ?? []) yield* projector({ ...stored, data: detached }, copy)
    if (hook !== undefined) yield* hook(seq)
    const insert = db`
      INSERT INTO event (id, aggregate_id, seq, type, data) VALUES (${event.id}, ${aggregateID}, ${seq}, ${type}, ${json})`
    yield* Effect.catch(insert, (error) =>
      Effect.flatMap(findDuplicate(db, event.id), (found) => (found ? refuse(found) : Effect.fail(error)))
    )
    return stored
  }, joinTransaction(db))

  let loadMore: Effect.Effect<unknown> = Effect.void
  const replay = Effect.fnUntraced(function* (event: SerializedEvent, options: ReplayOptions = {}) {
    if (!durableEvents.has(event.type)) yield* loadMore
    const definition = yield* Effect.sync(() => definitionOf(event.type))
    const data = yield* Effect.sync(() => codecOf(definition).decode(event.data))
    const copied = { id: event.id, type: definition.type, data }
    yield* Effect.uninterruptible(Effect.orDie(commit(copied, definition, { copy: { ...event, ...options } })))
  })

  return EventV2.of({
    publish: (definition, data, { commit: hook, isQuiet = false, ...options } = {}) =>
      Effect.withFiber((fiber) => {
        const { type } = definition
        const ownLocation = Context.getOrUndefined(fiber.context, Location)
        const location = options.location ?? ownLocation
        const event = { id: generateID("event"), ...options, ...(location && { location }), type, data }
        if (isDurable(definition)) {
          const stored = commit(event, definition, { hook, isQuiet })
          return Effect.map(Effect.orDie(stored), (event) => event!)
        }
        if (hook === undefined) return Effect.as(db.afterCommit(announce(event)), event)
        return Effect.die(new InvalidDurableEvent({ type, message: "Local commit hooks require a durable event" }))
      }).pipe(Effect.uninterruptible),
    announce: (event) => db.afterCommit(announce(event)),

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

    subscribe: ({ type }) =>
      Stream.unwrap(subscriptions.unbounded((event) => event.type === type)) as Stream.Stream<any>,
    all: () => Stream.unwrap(subscriptions.unbounded(() => true)),
    allBounded: (capacity) => Stream.unwrap(subscriptions.bounded(capacity)),

    // Subscribes before it reads, so that no event is missed in between.
    durable: (from) =>
      Stream.unwrap(
        Effect.map(
          commits.newest((aggregateID) => aggregateID === from.aggregateID),
          (signals) => followAggregate(db, from, signals)
        )
      ),

    whenUnknown: (load) => Effect.sync(() => void (loadMore = load)),
    replay,
    replayAll: Effect.fn("EventV2.replayAll")(function* (events, options) {
      const [first] = events
      if (first === undefined) return undefined
      const { aggregateID, seq, type } = first
      const refuse = (message: string) => Effect.die(new InvalidDurableEvent({ type, message }))
      if (events.some((event) => event.aggregateID !== aggregateID)) {
        return yield* refuse("Replay events must belong to the same aggregate")
      }
      const gap = events.findIndex((event, index) => event.seq !== seq + index)
      if (gap >= 0) {
        return yield* refuse(`Replay sequence mismatch at index ${gap}: expected ${seq + gap}, got ${events[gap]!.seq}`)
      }
      yield* Effect.forEach(events, (event) => replay(event, options), { discard: true })
      return aggregateID
    }),

    claim: Effect.fn("EventV2.claim")(
      function* (aggregateID, ownerID) {
        const [row] = yield* db<{ owner_id: string | null }>`
        SELECT owner_id FROM event_sequence WHERE aggregate_id = ${aggregateID}`
        yield* db`UPDATE event_sequence SET owner_id = ${ownerID ?? null} WHERE aggregate_id = ${aggregateID}`
        return row?.owner_id ?? undefined
      },
      joinTransaction(db),
      Effect.orDie
    ),

    followOwner: (ownerID) => Effect.sync(() => followedOwners.add(ownerID)),

    remove: (aggregateID) =>
      Effect.andThen(
        deleteEvents(db, aggregateID),
        db`DELETE FROM event_sequence WHERE aggregate_id = ${aggregateID}`
      ).pipe(db.withTransaction, Effect.orDie, Effect.asVoid)
  })
}
