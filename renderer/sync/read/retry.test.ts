/*
 * Checks on a fake clock which failures `retry` repeats, and when.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { retry } from "#renderer/sync/read/retry.ts"

// The waits are 500 and 500 × 2 = 1000 ms, which puts the attempts at 0, 500 and 1500 ms. Failures
// that aren't transient are thrown after the first attempt.
test.for([
  [new TypeError("Failed to fetch"), [0, 500, 1500]],
  [new Error("Bad gateway", { cause: { status: 502 } }), [0, 500, 1500]],
  [new Error("Failed to fetch the skill", { cause: { status: 500 } }), [0]],
  [new TypeError("x is not a function"), [0]]
] as const)("%s is tried at %j ms", async ([failure, expected]) => {
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const times: number[] = []
  // The `catch` is attached before the timers run, so the last rejection is never unhandled.
  const outcome = retry(() => (times.push(Date.now()), Promise.reject(failure))).catch((last: unknown) => last)
  await vi.runAllTimersAsync()
  expect([await outcome, times]).toEqual([failure, expected])
})
