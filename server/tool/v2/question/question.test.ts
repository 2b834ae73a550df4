/*
 * Runs the question service with real events and an in-memory database, and takes one question
 * through each way it can end. Every question is asked in a fiber of its own, because asking
 * blocks until the end comes. The events heard along the way are compared last, so the order of
 * the three cases matters.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Fiber, Layer, Scope } from "effect"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { Location } from "#server/runtime/location.ts"
import { QuestionV2 } from "#server/tool/v2/question/question.ts"

const location = { directory: "/论文", project: { id: "p", directory: "/论文" } }

/**
 * `provideMerge` also exposes the event service, so the test listens to the same instance that the
 * questions publish to.
 */
const services = QuestionV2.layer.pipe(
  Layer.provideMerge(EventV2.layer),
  Layer.provide(Database.at(":memory:")),
  Layer.provide(Layer.succeed(Location, location))
)

it.effect(
  "a question of the second runtime ends when it is answered, its call is interrupted or its location closes",
  () =>
    Effect.gen(function* () {
      // A scope of its own, because the test has to close the location while a question is open.
      const scope = yield* Scope.make()
      const context = yield* Layer.buildWithScope(services, scope)
      yield* Effect.gen(function* () {
        const questions = yield* QuestionV2
        const heard: string[] = []
        yield* (yield* EventV2).listen(({ type }) => Effect.sync(() => heard.push(type)))
        const ask = Effect.gen(function* () {
          const before = (yield* questions.list()).length
          const fiber = yield* Effect.forkChild(questions.ask({ sessionID: "a", questions: [] }))
          // Yields until the forked question is listed; before that there is no id to reply to.
          while ((yield* questions.list()).length === before) yield* Effect.yieldNow
          return { fiber, id: (yield* questions.list()).at(-1)!.id }
        })

        const answered = yield* ask
        yield* questions.reply({ requestID: answered.id, answers: [["是"], []] })
        assert.deepStrictEqual(yield* Fiber.join(answered.fiber), [["是"], []])
        assert.strictEqual((yield* Effect.flip(questions.reject(answered.id)))._tag, "QuestionV2.NotFoundError")

        yield* Fiber.interrupt((yield* ask).fiber)
        assert.deepStrictEqual(yield* questions.list(), [])

        const open = yield* ask
        yield* Scope.close(scope, Exit.void)
        assert.strictEqual((yield* Effect.flip(Fiber.join(open.fiber))).message, "The user dismissed this question")
        // Only the answered question has a second event. Interrupting and closing publish nothing,
        // nor does the failed `reject`.
        assert.deepStrictEqual(heard, [
          "question.v2.asked",
          "question.v2.replied",
          "question.v2.asked",
          "question.v2.asked"
        ])
      }).pipe(Effect.provideContext(context))
    })
)
