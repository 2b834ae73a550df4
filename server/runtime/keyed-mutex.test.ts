/*
 * Runs three operations concurrently through one keyed mutex and checks from a diary that equal
 * keys take turns, different keys interleave, and no entry remains afterwards.
 */
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"

it.effect("runs one operation per key at a time, and removes unused keys", () =>
  Effect.gen(function* () {
    const mutex = KeyedMutex.makeUnsafe<string>()
    const diary: string[] = []
    const work = (name: string) =>
      Effect.gen(function* () {
        diary.push(`${name} begins`)
        yield* Effect.yieldNow
        diary.push(`${name} ends`)
        // The failure of a1 must still release the lock, or a2 would never begin.
        if (name === "a1") return yield* Effect.fail("a1 failed")
      }).pipe(mutex.withLock(name[0]!), Effect.ignore)

    yield* Effect.forEach(["a1", "a2", "b1"], work, { concurrency: "unbounded" })
    assert.deepStrictEqual(diary, ["a1 begins", "b1 begins", "a1 ends", "b1 ends", "a2 begins", "a2 ends"])
    assert.strictEqual(yield* mutex.size, 0)
  })
)
