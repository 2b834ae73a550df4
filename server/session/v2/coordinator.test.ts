/*
 * Checks how the coordinator merges callers and wake-ups, and what it does after a failure or an
 * interruption. The first two tests use `setUp`, where each run waits on a Deferred of its own, so
 * the test decides when and how it ends. The third builds a coordinator whose runs never end by
 * themselves and whose cleanup waits for a signal. In all of them the recorded `force` flags show
 * which runs have started, and in what order.
 */
import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber } from "effect"
import { makeRunCoordinator } from "#server/session/v2/coordinator.ts"

/** Makes a coordinator whose runs end when the test calls `end`. */
const setUp = Effect.gen(function* () {
  const runs: { readonly force: boolean; readonly end: Deferred.Deferred<void, string> }[] = []
  const coordinator = yield* makeRunCoordinator((_: string, force) => {
    const end = Deferred.makeUnsafe<void, string>()
    runs.push({ force, end })
    return Deferred.await(end)
  })
  const settle = Effect.gen(function* () {
    // Lets the background fibers go on until they wait for something. A run yields before its work
    // begins, so without these turns it would not be in `runs` yet.
    for (let turn = 0; turn < 20; turn++) yield* Effect.yieldNow
  })
  // Settles after ending the run, so that a run that follows is already recorded when this
  // returns. The run must have started, or there is no entry at its index.
  const end = (run: number, exit: Exit.Exit<void, string> = Exit.void) =>
    Effect.andThen(Deferred.done(runs[run]!.end, exit), settle)
  /** Waits for the run in the background. */
  const resume = Effect.forkChild(Effect.exit(coordinator.run("s")))
  return { ...coordinator, resume, runs, end, settle, forces: () => runs.map(({ force }) => force) }
})

it.effect("callers join one run, and wake-ups during it cause one more run, for which the callers wait too", () =>
  Effect.gen(function* () {
    const { resume, wake, active, end, settle, forces } = yield* setUp
    const callers = [yield* resume, yield* resume]
    yield* settle
    // The letters only count to three, and the key is "s" each time. Three wake-ups must still add
    // just one entry to `forces()`.
    for (const _ of "abc") yield* wake("s")
    yield* end(0)
    assert.deepStrictEqual(forces(), [true, false])
    // The first run has succeeded, yet the caller still waits, because its result comes only after
    // the run that follows.
    assert.isUndefined(callers[0]!.pollUnsafe())
    // Losing one caller must not stop the run that the other one waits for.
    yield* Fiber.interrupt(callers[1]!)
    yield* end(1)
    assert.deepStrictEqual(yield* Fiber.join(callers[0]!), Exit.void)
    assert.deepStrictEqual([forces(), yield* active], [[true, false], []])
  }).pipe(Effect.scoped)
)

it.effect("a run that fails after a wake-up is followed by a new one", () =>
  Effect.gen(function* () {
    const { resume, wake, active, end, settle, forces } = yield* setUp
    const caller = yield* resume
    yield* settle
    yield* wake("s")
    yield* end(0, Exit.fail("no"))
    assert.deepStrictEqual(yield* Fiber.join(caller), Exit.fail("no"))
    // The caller got the failure without waiting for the second run. Nothing ends that run here,
    // so "s" is still active until the scope closes.
    assert.deepStrictEqual([forces(), yield* active], [[true, false], ["s"]])
  }).pipe(Effect.scoped)
)

it.effect("interrupting a run drops earlier wake-ups, but not later ones", () =>
  Effect.gen(function* () {
    const cleaning = yield* Deferred.make<void>()
    const runs: boolean[] = []
    const { run, wake, interrupt, active } = yield* makeRunCoordinator((_: string, force) =>
      Effect.sync(() => runs.push(force)).pipe(
        Effect.andThen(Effect.never),
        Effect.onInterrupt(() => Deferred.await(cleaning))
      )
    )
    const caller = yield* Effect.forkChild(Effect.exit(run("s")))
    while (runs.length === 0) yield* Effect.yieldNow
    yield* wake("s")
    const stop = yield* Effect.forkChild(interrupt("s"))
    // Gives the interruption its turn to discard the first wake-up. A wake-up sent before that
    // would be discarded too.
    yield* Effect.yieldNow
    yield* wake("s")
    // Until now the first run was held in its cleanup, so the second wake-up arrived while it was
    // stopping.
    yield* Deferred.succeed(cleaning, undefined)
    yield* Fiber.join(stop)
    assert.isTrue(Exit.hasInterrupts(yield* Fiber.join(caller)))
    while (runs.length === 1) yield* Effect.yieldNow
    yield* interrupt("s")
    assert.deepStrictEqual([runs, yield* active], [[true, false], []])
    // With no run left, an interruption has to return without waiting.
    yield* interrupt("s")
  }).pipe(Effect.scoped)
)
