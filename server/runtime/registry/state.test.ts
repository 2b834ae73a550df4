/*
 * Checks how a registry rebuilds its value from its transforms: in order, once per batch, and
 * despite failures. The value is a list of texts that transforms push to, so it shows which of
 * them took part and in what order. A transform stays registered until its scope closes, which is
 * the test's own unless another is provided.
 */
import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Scope } from "effect"
import { afterBatch, batch, State } from "#server/runtime/registry/state.ts"

/** A registry of texts that counts its builds. */
function registry(finalize: (texts: string[]) => Effect.Effect<void> = () => Effect.void) {
  // Counted in `finalize`, so a build that starts again without a failing transform counts once.
  let builds = 0
  const state = State.create({
    initial: (): string[] => [],
    draft: (texts) => texts,
    finalize: (texts) =>
      Effect.andThen(
        Effect.sync(() => builds++),
        Effect.suspend(() => finalize(texts))
      )
  })
  return { ...state, builds: () => builds, adding: (text: string) => state.transform((texts) => void texts.push(text)) }
}

it.effect("is rebuilt in the order of its transforms when one is added or removed", () =>
  Effect.gen(function* () {
    const { get, adding, builds } = registry()
    const scope = yield* Scope.make()
    const first = yield* Scope.provide(adding("a"), scope)
    yield* adding("b")
    assert.deepStrictEqual(get(), ["a", "b"])
    yield* first.dispose
    yield* first.dispose
    yield* Scope.close(scope, Exit.void)
    assert.deepStrictEqual(get(), ["b"])
    // One for each addition and one for the first disposal. After that the transform is gone, so
    // the second disposal and the closing scope rebuild nothing.
    assert.strictEqual(builds(), 3)
  })
)

it.effect("is rebuilt once per batch, before `afterBatch` runs", () =>
  Effect.gen(function* () {
    const one = registry()
    const two = registry()
    const heard: unknown[] = []
    const change = Effect.gen(function* () {
      yield* one.adding("a")
      // Joins the open outer batch, so its end rebuilds nothing and both counts are still 0 below.
      yield* batch(Effect.andThen(two.adding("x"), one.adding("b")))
      yield* afterBatch(Effect.sync(() => heard.push(one.get(), two.get())))
      assert.deepStrictEqual([one.builds(), two.builds()], [0, 0])
    })
    yield* batch(change)
    assert.deepStrictEqual(heard, [["a", "b"], ["x"]])
    assert.deepStrictEqual([one.builds(), two.builds()], [1, 1])
  })
)

it.effect("rebuilds at once for work that outlives its batch", () =>
  Effect.gen(function* () {
    const { get, adding } = registry()
    const go = yield* Deferred.make<void>()
    // The fiber inherits the batch, which has closed before it registers. A rebuild queued there
    // would never run.
    const late = yield* batch(Effect.forkScoped(Effect.andThen(Deferred.await(go), adding("late"))))
    yield* Deferred.succeed(go, undefined)
    yield* Fiber.join(late)
    assert.deepStrictEqual(get(), ["late"])
  })
)

it.effect("keeps its value if a rebuild fails, while the others of the batch are rebuilt", () =>
  Effect.gen(function* () {
    const broken = registry((texts) => (texts.includes("bad") ? Effect.die("refused") : Effect.void))
    const other = registry()
    yield* broken.adding("good")
    const bad = yield* Scope.make()
    const change = Effect.andThen(Scope.provide(broken.adding("bad"), bad), other.adding("x"))
    assert.isTrue(Exit.isFailure(yield* Effect.exit(batch(change))))
    assert.deepStrictEqual([broken.get(), other.get()], [["good"], ["x"]])
    // The transform stays registered after the failed rebuild, so `reload` would fail again if its
    // scope were still open.
    yield* Scope.close(bad, Exit.void)
    yield* broken.reload()
    assert.deepStrictEqual(broken.get(), ["good"])
  })
)

it.effect("omits a transform that fails, and reports the error only to its registration", () =>
  Effect.gen(function* () {
    const { get, adding, transform, reload } = registry()
    let isBroken = false
    yield* transform((texts) => {
      texts.push("half")
      if (isBroken) throw new Error("broken")
      texts.push("whole")
    })
    isBroken = true
    // The first transform throws after pushing "half", so the build starts again from an empty
    // list without it.
    yield* adding("a")
    const late = transform(() => Effect.fail("never worked"))
    assert.include(String(yield* Effect.exit(late)), "never worked")
    yield* batch(adding("b"))
    assert.include(String(yield* Effect.exit(batch(late))), "never worked")
    assert.deepStrictEqual(get(), ["a", "b"])
    isBroken = false
    // A transform that was left out keeps its place, so its texts come first again.
    yield* reload()
    assert.deepStrictEqual(get(), ["half", "whole", "a", "b"])
  })
)

it.effect("fails for a transform that reloads its own registry, even through another one", () =>
  Effect.gen(function* () {
    const one = registry()
    const two = registry()
    const selfish = one.transform(() => one.reload())
    // Rebuilding `one` reloads `two`, whose transform reloads `one` while that is still locked.
    // The error passes through `two` to the registration in `one`.
    const roundabout = Effect.andThen(
      two.transform(() => one.reload()),
      one.transform(() => two.reload())
    )
    for (const waiting of [selfish, roundabout]) {
      const exit = yield* Effect.exit(Effect.scoped(waiting))
      assert.include(String(exit), "by one of its own transforms")
    }
  }).pipe(Effect.timeout("1 second"))
)
