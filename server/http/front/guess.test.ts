import { assert, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import { makeGuessLimit } from "#server/http/front/guess.ts"

it.effect("whoever has guessed for a while gets one answer every five seconds, also to parallel requests", () =>
  Effect.gen(function* () {
    const compared: string[] = []
    const compare = makeGuessLimit((digest) => compared.push(`${digest}`) > 0 && `${digest}` === "right")
    const send = (password: string, address = "10.0.0.5") => compare(address, Buffer.from(password))
    const sendAll = (count: number, start: number) =>
      Effect.forEach(Array.from({ length: count }), (_, index) => send(`wrong ${start + index}`), {
        concurrency: "unbounded"
      })

    const guessing = yield* Effect.forkChild(sendAll(100, 0))
    yield* TestClock.adjust("1 second")
    const quick = compared.length
    assert.isBelow(quick, 15)
    yield* TestClock.adjust("50 seconds")
    assert.strictEqual(compared.length, quick + 10)
    yield* Fiber.interrupt(guessing)

    // A page that has stored a wrong password sends it again and again, and another computer isn't concerned.
    assert.isFalse(yield* send("wrong 0"))
    assert.isTrue(yield* send("right", "10.0.0.6"))
    const late = yield* Effect.forkChild(send("right"))
    yield* TestClock.adjust("5 seconds")
    assert.isTrue(yield* Fiber.join(late))
    assert.isTrue(yield* send("right"))
  })
)
