import { constants } from "node:os"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { TestClock } from "effect/testing"
import type { AssistantMessage } from "#common/records/message.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { makeLateEnd } from "#server/session/answer/late-end.ts"
import { answer, stored } from "#test/sample.ts"

it.effect.each([
  ["didn't fit on the disk", { code: "ENOSPC" }, /The disk is full.*"isDiskFull":true.*"completed":0/],
  ["exceeded the quota", { errno: -constants.errno.EDQUOT }, /The disk is full.*"isDiskFull":true.*"completed":0/],
  ["met an error of the disk", { errcode: 778 }, /can't be written(?!.*isDiskFull).*"completed":0/]
] as const)("an answer whose end %s is ended once, with that reason, as soon as the disk works", ([, fields, reason]) =>
  Effect.gen(function* () {
    const failure = Object.assign(new Error("write failed"), fields)
    const info: AssistantMessage = { ...answer("b", "a"), time: { created: 0 } }
    const published: unknown[] = []
    let isFailing = true
    const publish = (_: unknown, data: unknown) =>
      isFailing ? Effect.die(failure) : Effect.sync(() => published.push(data) as never)
    const endLater = yield* Effect.provide(makeLateEnd, [
      Layer.mock(EventV2Bridge, { publish }),
      Layer.mock(MessageV2, { get: () => Effect.succeed(stored(info)) })
    ])

    yield* endLater(info, failure)
    yield* TestClock.adjust("1 minute")
    isFailing = false
    yield* TestClock.adjust("1 minute")
    assert.lengthOf(published, 1)
    assert.match(JSON.stringify(published), reason)
  })
)
