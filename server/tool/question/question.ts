// Lets tools ask the user questions and wait for the answers.

import { Context, Effect, Exit, Layer, Schema } from "effect"
import { Event } from "#common/records/event.ts"
import type { QuestionInfo, QuestionRequest } from "#common/records/question.ts"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { makeWaitingFolders } from "#server/runtime/waiting.ts"
import { type Answers, makeOpenQuestions, type QuestionInput } from "#server/tool/question/open-questions.ts"
import type { ToolContext } from "#server/tool/tool.ts"

export class QuestionRejectedError extends Schema.TaggedError<QuestionRejectedError>()("QuestionRejectedError", {}) {
  readonly reason: ToolFailureReason = "dismissed"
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
    readonly ask: (input: QuestionInput) => Effect.Effect<Answers, QuestionRejectedError>
    /** The question may wait in any folder, as for `reject`. */
    readonly reply: (input: {
      readonly requestID: string
      readonly answers: Answers
    }) => Effect.Effect<void, QuestionNotFoundError>
    readonly reject: (requestID: string) => Effect.Effect<void, QuestionNotFoundError>
    readonly list: () => Effect.Effect<readonly QuestionRequest[]>
    /** Like `list`, for all open folders. */
    readonly listAll: () => Effect.Effect<readonly QuestionRequest[]>
  }
>()("@kestrune/Question") {
  static readonly layer = Layer.effect(Question, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Question,
    layer: Question.layer,
    dependencies: [EventV2Bridge.node]
  })
}

/** Asks on behalf of a tool call, so that clients can show the questions with the call. */
export const askUser = (
  question: Question["Service"],
  { sessionID, messageID, callID }: ToolContext,
  questions: readonly QuestionInfo[]
) => question.ask({ sessionID, questions, ...(callID !== undefined && { tool: { messageID, callID } }) })

function* make() {
  const events = yield* EventV2Bridge
  const rejection = new QuestionRejectedError()
  const publishRejection = (rejected: { readonly sessionID: string; readonly requestID: string }) =>
    events.publish(Event.QuestionRejected, rejected)
  const folders = makeWaitingFolders<QuestionRequest, Answers, QuestionRejectedError>()
  const questions = makeOpenQuestions({
    waiting: yield* perInstance(folders.makeList(Exit.fail(rejection)).pipe(Effect.withSpan("Question.state"))),
    publish: {
      asked: (request) =>
        Effect.andThen(
          Effect.logInfo("asking", { id: request.id, questions: request.questions.length }),
          events.publish(Event.QuestionAsked, request)
        ),
      replied: (reply) =>
        Effect.andThen(Effect.logInfo("replied", reply), events.publish(Event.QuestionReplied, reply)),
      rejected: (rejected) => Effect.andThen(Effect.logInfo("rejected", rejected), publishRejection(rejected)),
      withdrawn: publishRejection
    },
    rejection,
    notFound: (requestID) => new QuestionNotFoundError({ requestID })
  })

  const logUnknownRequest = (purpose: string) => (failed: QuestionNotFoundError) =>
    Effect.logWarning(`${purpose} for unknown request`, { requestID: failed.requestID })

  return Question.of({
    ask: Effect.fn("Question.ask")(questions.ask),
    reply: Effect.fn("Question.reply")((input) =>
      Effect.tapError(folders.inFolderOf(input.requestID, questions.reply(input)), logUnknownRequest("reply"))
    ),
    reject: Effect.fn("Question.reject")((requestID) =>
      Effect.tapError(folders.inFolderOf(requestID, questions.reject(requestID)), logUnknownRequest("reject"))
    ),
    list: Effect.fn("Question.list")(() => questions.list),
    listAll: folders.listAll
  })
}
