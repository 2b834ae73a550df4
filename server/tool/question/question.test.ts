import { assert, it } from "@effect/vitest"
import { Effect, Exit, Fiber, Layer, Scope } from "effect"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { Question } from "#server/tool/question/question.ts"
import { projectIn } from "#test/instance.ts"

const services = Question.layer.pipe(
  Layer.provideMerge(EventV2Bridge.layer),
  Layer.provide(EventV2.layer),
  Layer.provide(Database.at(":memory:"))
)

it.effect("a question ends when the user answers or dismisses it, or when the asking tool is interrupted", () =>
  Effect.gen(function* () {
    const { ask, reply, reject, list } = yield* Question
    const heard: string[] = []
    yield* (yield* EventV2Bridge).listen(({ type }) => Effect.sync(() => heard.push(type)))
    const questions = [
      { question: "哪一章？", header: "章", options: [] },
      { question: "More?", header: "More", options: [] }
    ]
    const askOne = Effect.gen(function* () {
      const fiber = yield* Effect.forkChild(ask({ sessionID: "s", questions }))
      while ((yield* list()).length === 0) yield* Effect.yieldNow
      const [request] = yield* list()
      return { fiber, requestID: request!.id }
    })

    const answered = yield* askOne
    yield* reply({ requestID: answered.requestID, answers: [["第一章"], []] })
    assert.deepStrictEqual(yield* Fiber.join(answered.fiber), [["第一章"], []])
    assert.isTrue(Exit.isFailure(yield* Effect.exit(reply({ requestID: answered.requestID, answers: [] }))))

    const dismissed = yield* askOne
    yield* reject(dismissed.requestID)
    assert.strictEqual((yield* Effect.flip(Fiber.join(dismissed.fiber))).message, "The user dismissed this question")

    const stopped = yield* askOne
    yield* Fiber.interrupt(stopped.fiber)
    assert.lengthOf(yield* list(), 0)
    const askedEvent = "question.asked"
    assert.deepStrictEqual(heard, [
      askedEvent,
      "question.replied",
      askedEvent,
      "question.rejected",
      askedEvent,
      "question.rejected"
    ])
  }).pipe(
    Effect.provideServiceEffect(
      InstanceRef,
      Effect.map(Scope.make(), (scope) => {
        return { directory: "/d", worktree: "/d", project: projectIn("/d"), scope }
      })
    ),
    Effect.provide(services)
  )
)
