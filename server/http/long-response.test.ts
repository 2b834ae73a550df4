import { assert, it } from "@effect/vitest"
import { Effect, Fiber, Latch } from "effect"
import { HttpServerResponse } from "effect/http"
import { TestClock } from "effect/testing"
import { keepAlive } from "#server/http/long-response.ts"

const result = { text: "苍鹭" }

/** A response that is ready after some minutes, and the text that a client receives. */
const receiveAfter = Effect.fnUntraced(function* (minutes: number, response: HttpServerResponse.HttpServerResponse) {
  const ready = Latch.makeUnsafe()
  yield* Effect.forkChild(Effect.andThen(Effect.sleep(`${minutes} minutes`), ready.open))
  const waiting = yield* Effect.forkChild(keepAlive(Effect.as(ready.await, response)))
  yield* TestClock.adjust("4 minutes")
  const { status, body } = HttpServerResponse.toWeb(yield* Fiber.join(waiting))
  const received = new Response(body).text().catch(() => "broken")
  yield* TestClock.adjust(`${minutes} minutes`)
  return { status, received }
})

it.effect("sends spaces before a result that takes longer than clients wait", () =>
  Effect.gen(function* () {
    const { received } = yield* receiveAfter(21, HttpServerResponse.jsonUnsafe(result))
    const text = yield* Effect.promise(() => received)
    assert.match(text, /^ {4,6}\{/)
    assert.deepStrictEqual(JSON.parse(text), result)
  })
)

it.effect("breaks the connection if the request fails after its status was sent, and keeps the status before", () =>
  Effect.gen(function* () {
    const refusal = HttpServerResponse.jsonUnsafe(result, { status: 502 })
    const late = yield* receiveAfter(5, refusal)
    assert.strictEqual(late.status, 200)
    assert.strictEqual(yield* Effect.promise(() => late.received), "broken")
    assert.strictEqual((yield* receiveAfter(3, refusal)).status, 502)
  })
)
