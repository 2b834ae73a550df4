import { assert, describe, it } from "@effect/vitest"
import { Deferred, Effect, Fiber, Layer, Stream } from "effect"
import { Event } from "#common/records/event.ts"
import { Database } from "#server/runtime/database/database.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { latestSequence } from "#server/runtime/event/stored.ts"

const storage = EventV2.layer.pipe(Layer.provideMerge(Database.at(":memory:")))

const removed = (messageID: string) => ({ sessionID: "s", messageID })

/** The bus, its database, and all events that a listener has received. */
const setUp = Effect.gen(function* () {
  const events = yield* EventV2
  const { db } = yield* Database
  const heard: PublishedEvent<any>[] = []
  yield* events.listen((event) => Effect.sync(() => heard.push(event)))
  const storedNumbers = Effect.map(db<{ seq: number }>`SELECT seq FROM event ORDER BY rowid`, (rows) =>
    rows.map(({ seq }) => seq)
  )
  return { events, db, heard, storedNumbers }
})

const upTo = (count: number) => Array.from({ length: count }, (_, index) => index)

describe("durable events", () => {
  it.effect("of many publishers arrive in the order of their sequence numbers, without gaps", () =>
    Effect.gen(function* () {
      const { events, db, heard, storedNumbers } = yield* setUp
      const afterwards: number[] = []
      // The first listener call ends after all other commits.
      const longWork = yield* Deferred.make<void>()
      yield* events.listen(({ durable }) =>
        Effect.andThen(
          durable?.seq === 0 ? Deferred.await(longWork) : Effect.void,
          Effect.sync(() => afterwards.push(durable!.seq))
        )
      )
      const publishers = yield* Effect.forEach(upTo(50), (index) =>
        Effect.forkChild(
          Effect.gen(function* () {
            for (let turn = index % 7; turn > 0; turn--) yield* Effect.yieldNow
            const publish = events.publish(Event.MessageRemoved, removed(`${index}`))
            yield* Effect.exit(db.withTransaction(Effect.andThen(publish, Effect.fail("undone"))))
            const { durable } = yield* publish
            assert.isTrue(afterwards.includes(durable!.seq), "publishing returns after all listeners have run")
          })
        )
      )
      while ((yield* storedNumbers).length < 50) yield* Effect.yieldNow
      yield* Deferred.succeed(longWork, undefined)
      yield* Fiber.joinAll(publishers)
      assert.deepStrictEqual(yield* storedNumbers, upTo(50))
      assert.deepStrictEqual(
        heard.map(({ durable }) => durable?.seq),
        upTo(50)
      )
      assert.deepStrictEqual(afterwards, upTo(50))
    }).pipe(Effect.provide(storage))
  )

  it.effect("are not stored if a projector fails", () =>
    Effect.gen(function* () {
      const { events, db, heard, storedNumbers } = yield* setUp
      yield* events.project(Event.MessageRemoved, ({ durable, data }) =>
        Effect.orDie(db`INSERT INTO event_sequence (aggregate_id, seq) VALUES (${data.messageID}, ${durable!.seq})`)
      )
      yield* events.project(Event.MessageRemoved, ({ data }) =>
        data.messageID === "bad" ? Effect.die(new Error("no")) : Effect.void
      )
      yield* events.publish(Event.MessageRemoved, removed("good"))
      const exit = yield* Effect.exit(events.publish(Event.MessageRemoved, removed("bad")))
      assert.strictEqual(exit._tag, "Failure")
      yield* events.publish(Event.MessageRemoved, removed("next"))
      assert.deepStrictEqual(
        heard.map(({ data, durable }) => [data.messageID, durable?.seq]),
        [
          ["good", 0],
          ["next", 1]
        ]
      )
      assert.deepStrictEqual(yield* storedNumbers, [0, 1])
      assert.deepStrictEqual(yield* db`SELECT seq FROM event_sequence WHERE aggregate_id = 'bad'`, [])
    }).pipe(Effect.provide(storage))
  )

  it.effect("of a transaction reach listeners after the commit, and never after a rollback", () =>
    Effect.gen(function* () {
      const { events, db, heard } = yield* setUp
      const ids = () => heard.map(({ data }) => data.messageID ?? data.file)
      const publish = (id: string) => events.publish(Event.MessageRemoved, removed(id))
      const undone = (id: string) => Effect.exit(db.withTransaction(Effect.andThen(publish(id), Effect.fail("undone"))))

      yield* db.withTransaction(
        Effect.gen(function* () {
          yield* publish("one")
          yield* undone("inner")
          yield* events.publish(Event.FileEdited, { file: "live" })
          yield* publish("two")
          assert.deepStrictEqual(ids(), [])
        })
      )
      assert.deepStrictEqual(ids(), ["one", "live", "two"])
      yield* undone("outer")
      yield* publish("three")
      assert.deepStrictEqual(ids(), ["one", "live", "two", "three"])
      assert.deepStrictEqual(heard.at(-1)?.durable, { aggregateID: "s", seq: 2, version: 1 })
    }).pipe(Effect.provide(storage))
  )
})

describe("a listener", () => {
  it.effect("can publish events, which arrive after the current one", () =>
    Effect.gen(function* () {
      const { events, heard } = yield* setUp
      const isDone = yield* Deferred.make<void>()
      yield* events.listen(({ durable }) =>
        durable !== undefined && durable.seq < 3
          ? Effect.asVoid(events.publish(Event.MessageRemoved, removed("again")))
          : Deferred.succeed(isDone, undefined)
      )
      yield* events.publish(Event.MessageRemoved, removed("first"))
      yield* Deferred.await(isDone)
      assert.deepStrictEqual(
        heard.map(({ durable }) => durable?.seq),
        upTo(4)
      )
    }).pipe(Effect.provide(storage))
  )

  it.effect("that fails doesn't affect a durable event, but makes publishing a live one fail", () =>
    Effect.gen(function* () {
      const events = yield* EventV2
      const calls: string[] = []
      const listen = (name: string, then: Effect.Effect<void>) =>
        events.listen(() =>
          Effect.andThen(
            Effect.sync(() => calls.push(name)),
            then
          )
        )
      const stop = yield* listen("broken", Effect.die(new Error("broken")))
      yield* listen("sound", Effect.void)
      assert.strictEqual((yield* Effect.exit(events.publish(Event.FileEdited, { file: "a" })))._tag, "Failure")
      yield* events.publish(Event.MessageRemoved, removed("m"))
      yield* stop
      yield* events.publish(Event.FileEdited, { file: "b" })
      assert.deepStrictEqual(calls, ["broken", "broken", "sound", "sound"])
    }).pipe(Effect.provide(storage))
  )

  it.effect("gets the events of a transaction in order, without those that were rolled back", () =>
    Effect.gen(function* () {
      const { events, db, heard } = yield* setUp
      const publish = (id: string) => events.publish(Event.MessageRemoved, removed(id))
      const undone = Effect.exit(db.withTransaction(Effect.andThen(publish("undone"), Effect.fail("undone"))))
      const inner = db.withTransaction(Effect.all([publish("b"), publish("c")]))
      yield* db.withTransaction(Effect.all([publish("a"), undone, inner, publish("d"), publish("e")]))
      assert.deepStrictEqual(
        heard.map(({ data }) => data.messageID),
        ["a", "b", "c", "d", "e"]
      )
    }).pipe(Effect.provide(storage))
  )
})

describe("a copy of another server's events", () => {
  const message = (seq: number, id = `m${seq}`) => ({
    id: `evt_${id}`,
    aggregateID: "s",
    seq,
    type: "message.removed.1",
    data: { sessionID: "s", messageID: id }
  })
  const ofOwner = (ownerID: string, strictOwner = false) => ({ ownerID, strictOwner })

  const refusals: readonly [string, readonly ReturnType<typeof message>[], object?][] = [
    ["Sequence mismatch for aggregate s: expected 2, got 3", [message(3)]],
    ["Replay diverged at aggregate s sequence 1", [message(1, "other")]],
    ["Event evt_m0 already exists at aggregate s sequence 0", [{ ...message(2), id: "evt_m0" }]],
    ["Replay sequence mismatch at index 1: expected 3, got 4", [message(2), message(4)]],
    ["Replay events must belong to the same aggregate", [message(2), { ...message(3), aggregateID: "t" }]],
    ["Aggregate mismatch: expected t, got s", [{ ...message(0), aggregateID: "t" }]],
    ["Unknown durable event type message.removed.9", [{ ...message(2), type: "message.removed.9" }]],
    ["Replay owner mismatch for aggregate s: expected one, got two", [message(2)], ofOwner("two", true)]
  ]

  it.effect("is stored once and in order, or refused completely", () =>
    Effect.gen(function* () {
      const { events, db, heard, storedNumbers } = yield* setUp
      assert.strictEqual(yield* latestSequence(db, "s"), -1)
      for (const _ of "ab") assert.strictEqual(yield* events.replayAll([message(0), message(1)], ofOwner("one")), "s")
      yield* events.replay(message(2), ofOwner("two"))
      assert.deepStrictEqual(yield* storedNumbers, [0, 1], "another owner's event is skipped")
      for (const [reason, copies, options] of refusals) {
        const exit = yield* Effect.exit(events.replayAll(copies, { ...ofOwner("one"), ...options }))
        assert.include(`${exit}`, reason)
        assert.deepStrictEqual(yield* storedNumbers, [0, 1], reason)
      }
      assert.strictEqual(yield* latestSequence(db, "s"), 1)
      assert.deepStrictEqual(heard, [])
      yield* events.replay(message(2), { ...ofOwner("one"), publish: true })
      assert.deepStrictEqual(
        heard.map(({ data }) => data.messageID),
        ["m2"]
      )
      yield* events.followOwner("one")
      const own = yield* Effect.exit(events.publish(Event.MessageRemoved, removed("m3")))
      assert.include(`${own}`, "Aggregate s is written on another server, for one")
      assert.deepStrictEqual(yield* storedNumbers, [0, 1, 2])
    }).pipe(Effect.provide(storage))
  )
})

describe("a stream", () => {
  it.effect("of an aggregate contains stored and new events, each once", () =>
    Effect.gen(function* () {
      const { events } = yield* setUp
      const publish = (id: number) => events.publish(Event.MessageRemoved, removed(`${id}`))
      yield* Effect.forEach(upTo(600), publish, { discard: true })
      const read = yield* events.durable({ aggregateID: "s", after: 2 }).pipe(
        Stream.map(({ durable }) => durable!.seq),
        Stream.take(700),
        Stream.runCollect,
        Effect.forkChild
      )
      for (const id of upTo(103)) yield* Effect.andThen(publish(id), Effect.yieldNow)
      assert.deepStrictEqual(yield* Fiber.join(read), upTo(703).slice(3))
    }).pipe(Effect.provide(storage))
  )

  it.effect("of all events fails only for a reader that falls behind", () =>
    Effect.gen(function* () {
      const { events } = yield* setUp
      const all = yield* Effect.forkChild(Stream.runCollect(Stream.take(events.subscribe(Event.FileEdited), 9)))
      const files = upTo(9).map(String)
      yield* Effect.yieldNow
      const slow = yield* Effect.forkChild(Effect.flip(Stream.runDrain(events.allBounded(2))))
      yield* Effect.yieldNow
      for (const file of files) yield* events.publish(Event.FileEdited, { file })
      assert.deepStrictEqual(
        (yield* Fiber.join(all)).map(({ data }) => data.file),
        files
      )
      assert.strictEqual((yield* Fiber.join(slow))._tag, "EventV2.SubscriberOverflow")
    }).pipe(Effect.provide(storage))
  )
})
