// Questions that a tool asks the user, and waits for.

import { Context, Effect, Schema } from "effect"
import { type QuestionAnswer, type QuestionInfo, type QuestionRequest, type QuestionTool } from "#common/question.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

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
  static readonly node = LayerNode.unbound(Question)
}
