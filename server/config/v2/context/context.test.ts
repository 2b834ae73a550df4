/*
 * Checks how a system context is started, compared with stored values and gathered from a
 * registry. The test sources hold fixed numbers and write their number into each text, so an
 * expected text shows which source and which stage produced it. The table of reconcile cases
 * shares one stored snapshot and varies the current sources.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Schema } from "effect"
import { SystemContext } from "#server/config/v2/context/context.ts"
import { SystemContextRegistry } from "#server/config/v2/context/registry.ts"

type Value = number | typeof SystemContext.unavailable

/** A source with a number as its value. */
const source = (key: string, value: Value, removable = true) =>
  SystemContext.make({
    key,
    codec: Schema.Finite,
    load: Effect.succeed(value),
    baseline: (value) => `${key} is ${value}`,
    update: (previous, value) => `${key} was ${previous} and is ${value}`,
    ...(removable && { removed: (value) => `${key} was ${value} and is gone` })
  })
/**
 * Leaves `removed` out instead of setting it to undefined, because a deep comparison tells the two
 * apart.
 */
const sent = (value: unknown, removed?: string) => ({ value, ...(removed !== undefined && { removed }) })
const unavailable: Value = SystemContext.unavailable

it.effect("starts only if every source can be read", () =>
  Effect.gen(function* () {
    const { baseline, snapshot } = yield* SystemContext.initialize([...source("a", 1), ...source("b", 2, false)])
    assert.strictEqual(baseline, "a is 1\n\nb is 2")
    assert.deepStrictEqual<object>(snapshot, { a: sent(1, "a was 1 and is gone"), b: sent(2) })
    const blocked = SystemContext.initialize([
      ...source("a", unavailable),
      ...source("b", 2),
      ...source("c", unavailable)
    ])
    // Flipping turns the typed error into the result. Both unreadable keys are named, not just the
    // first.
    assert.deepStrictEqual((yield* Effect.flip(blocked)).keys, ["a", "c"])
  })
)

/**
 * Only "a" has a removal text, so losing "a" can be told in an update, while losing "b" calls for
 * a new baseline.
 */
const before = { a: sent(1, "a is gone"), b: sent(2) } as typeof SystemContext.Snapshot.Type

it.effect.each<[string, ReturnType<typeof source>, object]>([
  ["nothing has changed", [...source("b", 2), ...source("a", 1)], { _tag: "Unchanged" }],
  ["a source can't be read", [...source("a", unavailable), ...source("b", 2)], { _tag: "Unchanged" }],
  [
    "one has changed and one is new",
    [...source("a", 3), ...source("b", 2), ...source("c", 4)],
    { _tag: "Updated", text: "a was 1 and is 3\n\nc is 4" }
  ],
  ["one is gone", [...source("b", 2)], { _tag: "Updated", text: "a is gone", snapshot: { b: sent(2) } }],
  [
    "a source without a removal text is gone",
    [...source("a", 5)],
    { _tag: "ReplacementReady", generation: { baseline: "a is 5" } }
  ],
  ["likewise, and another can't be read", [...source("a", unavailable)], { _tag: "ReplacementBlocked" }]
])("reports the right changes when %s", ([, context, expected]) =>
  Effect.map(SystemContext.reconcile(context, before), (result) => assert.containSubset(result, expected))
)

it.effect("starts again if the stored state is unreadable", () =>
  Effect.gen(function* () {
    // "one" doesn't decode as a number, so the stored entry is incompatible. Since the source
    // itself can be read, a replacement is ready.
    const result = yield* SystemContext.reconcile(source("a", 1), { a: { value: "one", removed: "x" } })
    assert.strictEqual(result._tag, "ReplacementReady")
  })
)

it.effect("joins the registered sources sorted by key, until they are unregistered", () =>
  Effect.gen(function* () {
    const { register, load } = yield* SystemContextRegistry
    const entry = (key: string) =>
      register({ key, load: Effect.succeed([...source(`${key}1`, 1), ...source(`${key}2`, 2)]) })
    yield* entry("b")
    // The inner scope closes after two entries with two sources each have given 4. That
    // unregisters "a", without which the next registration would die as a duplicate.
    yield* Effect.scoped(
      Effect.andThen(
        entry("a"),
        Effect.map(load(), (all) => assert.lengthOf(all, 4))
      )
    )
    // Registered after "b", so the order expected below comes from sorting and not from insertion.
    yield* entry("a")
    assert.deepStrictEqual(
      (yield* load()).map(({ key }) => key),
      ["a1", "a2", "b1", "b2"]
    )
    assert.include(String(yield* Effect.exit(entry("a"))), "Duplicate system context entry key: a")
  }).pipe(Effect.scoped, Effect.provide(SystemContextRegistry.layer))
)
