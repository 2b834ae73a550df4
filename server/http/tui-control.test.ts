/*
 * Plays both sides of the control in one test, with forked fibers as callers that wait for their
 * answers while the test itself takes requests and responds.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { makeTuiControl } from "#server/http/tui-control.ts"

it.effect("delivers requests one by one, again if the answer was lost, and skips those of disconnected callers", () =>
  Effect.gen(function* () {
    const control = yield* makeTuiControl
    const next = yield* Effect.forkChild(control.next, { startImmediately: true })
    // Each caller runs at once up to its wait, which fixes the order 1, 2, 3.
    const ask = (name: string) => Effect.forkChild(control.ask({ name }), { startImmediately: true })
    const first = yield* ask("1")
    const left = yield* ask("2")
    const last = yield* ask("3")
    assert.deepStrictEqual(yield* Fiber.join(next), { name: "1" })
    // Nobody has responded yet, so the same request is delivered again.
    assert.deepStrictEqual(yield* control.next, { name: "1" })
    yield* Fiber.interrupt(left)

    assert.isTrue(yield* control.respond({ answer: "一" }))
    assert.deepStrictEqual(yield* Fiber.join(first), { answer: "一" })
    assert.isFalse(yield* control.respond({ answer: "nobody asked" }))
    assert.deepStrictEqual(yield* control.next, { name: "3" })
    yield* Fiber.interrupt(last)
    assert.isFalse(yield* control.respond({ answer: "too late" }))
  })
)
