/*
 * Runs the bridge over the real bus and an in-memory database, and compares what reaches the
 * global bus. The first test follows the place of an event from the fiber's references or the
 * publish options to the emitted item. The second checks the order of items when many fibers
 * publish at once. The global bus lives outside the layers, so each test collects from it within
 * its own scope.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Event, type GlobalEvent } from "#common/records/event.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { InstanceRef, WorkspaceRef } from "#server/runtime/instance/instance.ts"
import { projectIn } from "#test/instance.ts"

/**
 * Merging keeps EventV2 in the output, so a test can publish directly on the same bus that the
 * bridge listens to.
 */
const bridge = EventV2Bridge.layer.pipe(Layer.provideMerge(EventV2.layer), Layer.provide(Database.at(":memory:")))

/** Collects all events of the global bus. */
const received = Effect.acquireRelease(
  Effect.sync(() => {
    const items: GlobalEvent[] = []
    const handler = (item: GlobalEvent) => void items.push(item)
    GlobalBus.on(handler)
    // The array keeps filling after it is returned, so tests read it once they have published. The
    // handler comes along because removing it needs the same function.
    return { items, handler }
  }),
  ({ handler }) => Effect.sync(() => GlobalBus.off(handler))
).pipe(Effect.map(({ items }) => items))

/**
 * The worktree differs from the directory, so that mixing up the two would show in the location.
 */
const inInstance =
  (directory: string) =>
  <A, E, R>(effect: Effect.Effect<A, E, R>) =>
    Effect.scopedWith((scope) =>
      Effect.provideService(effect, InstanceRef, {
        directory,
        worktree: "/top",
        project: projectIn("/top"),
        scope
      })
    )

it.effect("adds the location of the instance to events", () =>
  Effect.gen(function* () {
    const items = yield* received
    const events = yield* EventV2Bridge
    const bus = yield* EventV2
    const publish = events.publish(Event.FileEdited, { file: "a" })

    // The references hold for this run only. The same effect, run again below without them, yields
    // an event without a place.
    const { id, location } = yield* publish.pipe(inInstance("/纸"), Effect.provideService(WorkspaceRef, "w"))
    assert.deepStrictEqual(location, { directory: "/纸", workspaceID: "w", project: { id: "p", directory: "/top" } })
    const payload = { type: "file.edited", properties: { file: "a" } }
    assert.deepStrictEqual(items, [{ directory: "/纸", project: "p", workspace: "w", payload: { id, ...payload } }])

    const elsewhere = yield* bus.publish(Event.FileEdited, { file: "a" }, { location: { directory: "/b" } })
    const nowhere = yield* publish
    // Strict equality also proves that unknown parts of the place are left out, not set to
    // undefined.
    assert.deepStrictEqual(items.slice(1), [
      { directory: "/b", payload: { id: elsewhere.id, ...payload } },
      { payload: { id: nowhere.id, ...payload } }
    ])
  }).pipe(Effect.provide(bridge), Effect.scoped)
)

it.effect("the sync copy of a durable event directly follows it, even with many publishers", () =>
  Effect.gen(function* () {
    const items = yield* received
    const events = yield* EventV2Bridge
    const data = (index: number) => ({ sessionID: "s", messageID: `${index}` })
    // All durable events share the aggregate "s", so they compete for its sequence numbers, while
    // the live events could slip in between an event and its copy.
    yield* Effect.forEach(
      Array.from({ length: 50 }, (_, index) => index),
      (index) =>
        Effect.andThen(
          inInstance(`/${index}`)(events.publish(Event.MessageRemoved, data(index))),
          events.publish(Event.FileEdited, { file: `${index}` })
        ),
      { concurrency: "unbounded", discard: true }
    )
    const copies = items.flatMap(({ payload, directory }, index) =>
      "syncEvent" in payload ? [{ ...payload.syncEvent, directory, before: items[index - 1] }] : []
    )
    assert.lengthOf(copies, 50)
    for (const [seq, copy] of copies.entries()) {
      const { id, data } = copy
      assert.deepStrictEqual(copy.before?.payload, { id, type: "message.removed", properties: data })
      // Directory and message ID come from the same index, so this fails if an event gets the
      // location of another publisher.
      assert.strictEqual(copy.directory, `/${(data as { messageID: string }).messageID}`)
      assert.deepInclude(copy, { type: "message.removed.1", aggregateID: "s", seq })
    }
  }).pipe(Effect.provide(bridge), Effect.scoped)
)
