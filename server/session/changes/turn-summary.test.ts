/*
 * Drives one turn through fourteen steps on a test clock and records, for each summary, the step
 * it reached and its second. The mocked storage only tracks which note keys exist, so the test can
 * see the note appear and go.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Layer, Scope } from "effect"
import { TestClock } from "effect/testing"
import { Database } from "#server/runtime/database/database.ts"
import { singleServer } from "#server/runtime/database/presence.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { Storage } from "#server/runtime/storage/storage.ts"
import { SessionSummary } from "#server/session/changes/summary.ts"
import { makeTurnSummaries } from "#server/session/changes/turn-summary.ts"
import { instanceIn } from "#test/instance.ts"

const turn = { sessionID: "论文", messageID: "m" }

it.effect("a running turn is summarised at once, then at most every ten seconds, and once more at its end", () => {
  /** The step up to which each summary goes, and the second in which it was made. */
  const made: string[] = []
  let step = 0
  let second = 0
  const notes = new Set<string>()
  const services = Layer.mergeAll(
    Layer.mock(Database, { servers: singleServer, isRecovered: false }),
    Layer.mock(SessionSummary, { summarize: () => Effect.sync(() => void made.push(`${step} at ${second}`)) }),
    Layer.mock(Storage, {
      write: (key) => Effect.sync(() => void notes.add(key.join())),
      remove: (key) => Effect.sync(() => void notes.delete(key.join()))
    })
  )
  return Effect.gen(function* () {
    const summaries = yield* makeTurnSummaries
    // The yield lets the forked updater run in the same second, which gives "1 at 0".
    const takeStep = Effect.gen(function* () {
      step++
      yield* summaries.begin(turn)
      yield* summaries.markOutdated(turn)
      yield* Effect.yieldNow
    })
    const pass = Effect.fnUntraced(function* (seconds: number) {
      for (let passed = 0; passed < seconds; passed++) {
        // Counted before the clock moves, because the updater wakes during the adjustment and
        // reads it.
        second++
        yield* TestClock.adjust("1 second")
      }
    })
    // Steps 1 to 12 fall on seconds 0 to 11. Step 10 is the latest at second 10, and 11 and 12
    // share the summary at 20.
    for (; second < 12; yield* pass(1)) yield* takeStep
    // The last change is shown although no further step follows for a long time.
    yield* pass(30)
    yield* takeStep
    yield* pass(3)
    // Three seconds after the summary at 42, this step must still wait, so ending the turn
    // summarises it at 45.
    yield* takeStep
    assert.strictEqual(notes.size, 1)
    yield* summaries.end("another conversation")
    yield* summaries.end(turn.sessionID)
    // The turn is no longer running here, so this adds no summary.
    yield* summaries.end(turn.sessionID)
    yield* pass(30)
    assert.deepStrictEqual([made, notes.size], [["1 at 0", "10 at 10", "12 at 20", "13 at 42", "14 at 45"], 0])
  }).pipe(Effect.provide(services), Effect.provideService(InstanceRef, instanceIn("/论文", Scope.makeUnsafe())))
})
