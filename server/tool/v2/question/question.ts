// Lets tools of the second runtime ask the user questions and wait for the answers.

import { Context, Effect, Exit, Layer, Schema } from "effect"
import type { QuestionRequest } from "#common/records/question.ts"
import { AskEvent } from "#common/records/v2/event.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { makeWaitingList } from "#server/runtime/waiting.ts"
import { type Answers, makeOpenQuestions, type QuestionInput } from "#server/tool/question/open-questions.ts"

/**
 * What `ask` fails with when the user rejects the question, and also when the location closes
 * first.
 */
export class QuestionV2RejectedError extends Schema.TaggedError<QuestionV2RejectedError>()(
  "QuestionV2.RejectedError",
  {}
) {
  override get message() {
    return "The user dismissed this question"
  }
}

class QuestionV2NotFoundError extends Schema.TaggedError<QuestionV2NotFoundError>()("QuestionV2.NotFoundError", {
  requestID: Schema.String
}) {}

/**
 * `ask` blocks its caller until `reply` or `reject` is called with the id of the request, which
 * clients learn from the event or from `list`. An interrupted `ask` takes its question off the
 * list.
 */
export class QuestionV2 extends Context.Service<
  QuestionV2,
  {
    readonly ask: (input: QuestionInput) => Effect.Effect<Answers, QuestionV2RejectedError>
    readonly reply: (input: {
      readonly requestID: string
      readonly answers: Answers
    }) => Effect.Effect<void, QuestionV2NotFoundError>
    readonly reject: (requestID: string) => Effect.Effect<void, QuestionV2NotFoundError>
    readonly list: () => Effect.Effect<readonly QuestionRequest[]>
  }
>()("@kestrune/v2/Question") {
  static readonly layer = Layer.effect(QuestionV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: QuestionV2,
    layer: QuestionV2.layer,
    dependencies: [EventV2.node, Location.node]
  })
}

/**
 * Supplies the shared question logic with this runtime's events, errors and waiting list. The list
 * belongs to this instance, so questions are lost when the location closes.
 */
function* make() {
  const events = yield* EventV2
  const location = yield* Location
  // The same error serves for a rejection and for closing, so a waiting tool can't tell the two
  // apart.
  const rejection = new QuestionV2RejectedError()
  const waiting = yield* makeWaitingList<QuestionRequest, Answers, QuestionV2RejectedError>(Exit.fail(rejection))
  const questions = makeOpenQuestions({
    waiting: Effect.succeed(waiting),
    publish: {
      // Each event names the location, as the event service isn't tied to one by itself.
      asked: (request) => events.publish(AskEvent.QuestionAsked, request, { location }),
      replied: (reply) => events.publish(AskEvent.QuestionReplied, reply, { location }),
      rejected: (rejected) => events.publish(AskEvent.QuestionRejected, rejected, { location }),
      // No event, because clients are told that the whole run was interrupted.
      withdrawn: () => Effect.void
    },
    rejection,
    // Used for ids that aren't open, such as rejecting a question that has been answered already.
    notFound: (requestID) => new QuestionV2NotFoundError({ requestID })
  })

  return QuestionV2.of({
    ask: Effect.fn("QuestionV2.ask")(questions.ask),
    reply: Effect.fn("QuestionV2.reply")(questions.reply),
    reject: Effect.fn("QuestionV2.reject")(questions.reject),
    list: Effect.fn("QuestionV2.list")(() => questions.list)
  })
}
