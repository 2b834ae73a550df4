import { assert, it } from "@effect/vitest"
import { Effect, Exit, Fiber } from "effect"
import { TestClock } from "effect/testing"
import { retryWhileInUse } from "#server/runtime/file/file-in-use.ts"

it.effect.each<[string, NodeJS.Platform, number, boolean, number]>([
  ["EPERM", "win32", 3, true, 4],
  ["EBUSY", "win32", Infinity, false, 42],
  ["ENOENT", "win32", Infinity, false, 1],
  ["EPERM", "linux", 1, false, 1]
])("%s on %s, %d times: succeeds is %s after %d attempts", ([code, platform, refusals, succeeds, attempts]) =>
  Effect.gen(function* () {
    let count = 0
    const work = Effect.suspend(() =>
      ++count > refusals ? Effect.void : Effect.fail(new Error("no", { cause: Object.assign(new Error(), { code }) }))
    )
    const fiber = yield* Effect.forkChild(retryWhileInUse(work, platform))
    yield* TestClock.adjust("1 minute")
    assert.deepStrictEqual([Exit.isSuccess(yield* Fiber.await(fiber)), count], [succeeds, attempts])
  })
)
