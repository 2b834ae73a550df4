// Questions that a tool asks the user, and waits for.

import { Context, Deferred, Effect, Exit, Layer, Schema } from "effect"
import { Event } from "#common/event.ts"
import { generateID } from "#common/identifier.ts"
import { type QuestionAnswer, type QuestionInfo, type QuestionRequest, type QuestionTool } from "#common/question.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type ToolContext } from "#server/tool/tool.ts"

export class QuestionRejectedError extends Schema.TaggedError<QuestionRejectedError>()("QuestionRejectedError", {}) {
  override get message() {
    return "The user dismissed this question"
  }
}

export class QuestionNotFoundError extends Schema.TaggedError<QuestionNotFoundError>()("Question.NotFoundError", {
  requestID: Schema.String
}) {}

export class Question extends Context.Service<
  Question,
  {
    readonly ask: (input: {
      readonly sessionID: string
      readonly questions: ReadonlyArray<QuestionInfo>
      readonly tool?: QuestionTool
    }) => Effect.Effect<ReadonlyArray<QuestionAnswer>, QuestionRejectedError>
    readonly reply: (input: {
      readonly requestID: string
      readonly answers: ReadonlyArray<QuestionAnswer>
    }) => Effect.Effect<void, QuestionNotFoundError>
    readonly reject: (requestID: string) => Effect.Effect<void, QuestionNotFoundError>
    readonly list: () => Effect.Effect<ReadonlyArray<QuestionRequest>>
  }
>()("@kestrune/Question") {
  static readonly layer = Layer.effect(Question, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Question,
    layer: Question.layer,
    dependencies: [EventV2Bridge.node]
  })
}

/** Asks for a call, so that clients can show the questions with it. */
export const askUser = (
  question: Question["Service"],
  { sessionID, messageID, callID }: ToolContext,
  questions: ReadonlyArray<QuestionInfo>
) => question.ask({ sessionID, questions, ...(callID !== undefined && { tool: { messageID, callID } }) })

function* make() {
  const events = yield* EventV2Bridge
  const state = yield* perInstance(
    Effect.acquireRelease(
      Effect.sync(() => new Map<string, Asked>()),
      (waiting) =>
        Effect.sync(() => {
          for (const { answers } of waiting.values()) Deferred.doneUnsafe(answers, rejected)
          waiting.clear()
        })
    ).pipe(Effect.withSpan("Question.state"))
  )

  /** Takes a question off the list; who comes second finds nothing. */
  const take = Effect.fnUntraced(function* (requestID: string, purpose: "reply" | "reject") {
    const waiting = yield* state
    const asked = waiting.get(requestID)
    if (asked === undefined) {
      yield* Effect.logWarning(`${purpose} for unknown request`, { requestID })
      return yield* new QuestionNotFoundError({ requestID })
    }
    waiting.delete(requestID)
    return asked
  })

  const announceRejection = ({ request: { id: requestID, sessionID } }: Asked) =>
    events.publish(Event.QuestionRejected, { sessionID, requestID })

  return Question.of({
    ask: Effect.fn("Question.ask")(function* (input) {
      const waiting = yield* state
      const asked: Asked = { request: { id: generateID("question"), ...input }, answers: Deferred.makeUnsafe() }
      const { id } = asked.request
      yield* Effect.logInfo("asking", { id, questions: input.questions.length })
      return yield* Effect.suspend(() => {
        waiting.set(id, asked)
        return Effect.andThen(events.publish(Event.QuestionAsked, asked.request), Deferred.await(asked.answers))
      }).pipe(Effect.onExit(() => (waiting.delete(id) ? announceRejection(asked) : Effect.void)))
    }),

    reply: Effect.fn("Question.reply")(function* ({ requestID, answers }) {
      const asked = yield* take(requestID, "reply")
      yield* Effect.logInfo("replied", { requestID, answers })
      const { sessionID } = asked.request
      yield* events
        .publish(Event.QuestionReplied, { sessionID, requestID, answers })
        .pipe(Effect.ensuring(Deferred.succeed(asked.answers, answers)))
    }, Effect.uninterruptible),

    reject: Effect.fn("Question.reject")(function* (requestID) {
      const asked = yield* take(requestID, "reject")
      yield* Effect.logInfo("rejected", { requestID })
      yield* announceRejection(asked).pipe(Effect.ensuring(Deferred.done(asked.answers, rejected)))
    }, Effect.uninterruptible),

    list: Effect.fn("Question.list")(function* () {
      return [...(yield* state).values()].map(({ request }) => request)
    })
  })
}

interface Asked {
  readonly request: QuestionRequest
  readonly answers: Deferred.Deferred<ReadonlyArray<QuestionAnswer>, QuestionRejectedError>
}

const rejected = Exit.fail(new QuestionRejectedError())
