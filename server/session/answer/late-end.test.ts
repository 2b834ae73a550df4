import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { TestClock } from "effect/testing"
import type { AssistantMessage } from "#common/records/message.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { makeLateEnd } from "#server/session/answer/late-end.ts"
import { answer, stored } from "#test/sample.ts"

it.effect("an answer whose end didn't fit on the disk is ended once, with that reason, as soon as there is room", () =>
  Effect.gen(function* () {
    const noRoom = Object.assign(new Error("no space"), { code: "ENOSPC" })
    const info: AssistantMessage = { ...answer("b", "a"), time: { created: 0 } }
    const published: unknown[] = []
    let isFull = true
    const publish = (_: unknown, data: unknown) =>
      isFull ? Effect.die(noRoom) : Effect.sync(() => published.push(data) as never)
    const endLater = yield* Effect.provide(makeLateEnd, [
      Layer.mock(EventV2Bridge, { publish }),
      Layer.mock(MessageV2, { get: () => Effect.succeed(stored(info)) })
    ])

    yield* endLater(info, noRoom)
    yield* TestClock.adjust("1 minute")
    isFull = false
    yield* TestClock.adjust("1 minute")
    assert.lengthOf(published, 1)
    assert.match(JSON.stringify(published), /The disk is full.*"completed":0/)
  })
)
