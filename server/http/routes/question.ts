// Routes for questions to the user that the agent waits for.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { QuestionReply, QuestionRequest } from "#common/records/question.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { isPlaceNamed, WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { Question, type QuestionNotFoundError as ServiceError } from "#server/tool/question/question.ts"

const query = WorkspaceRoutingQuery
const params = { requestID: Schema.String }

/**
 * Shares its name with the service's error, which is imported as a type under the alias
 * ServiceError. That one supplies the requestID; this one adds a message and the status 404 for
 * the client.
 */
export class QuestionNotFoundError extends Schema.TaggedError<QuestionNotFoundError>()(
  "QuestionNotFoundError",
  { requestID: Schema.String, message: Schema.String },
  { httpApiStatus: 404 }
) {}

/**
 * The two middleware calls follow the add, so they cover all three endpoints. An endpoint added
 * after them would run without instance context and workspace routing.
 */
export const QuestionGroup = HttpApiGroup.make("question")
  .add(
    HttpApiEndpoint.get("list", "/question", {
      query,
      success: Schema.Array(QuestionRequest).annotate({ description: "List of pending questions" })
    }).annotateMerge(
      operation(
        "question.list",
        "List pending questions",
        "Get all pending question requests across all sessions. In the folder that the request names, or else in all that are open."
      )
    ),
    HttpApiEndpoint.post("reply", "/question/:requestID/reply", {
      params,
      query,
      payload: QuestionReply,
      success: Schema.Boolean.annotate({ description: "Question answered successfully" }),
      error: QuestionNotFoundError
    }).annotateMerge(
      operation(
        "question.reply",
        "Reply to question request",
        "Provide answers to a question request from the AI assistant."
      )
    ),
    HttpApiEndpoint.post("reject", "/question/:requestID/reject", {
      params,
      query,
      success: Schema.Boolean.annotate({ description: "Question rejected successfully" }),
      error: QuestionNotFoundError
    }).annotateMerge(
      operation("question.reject", "Reject question request", "Reject a question request from the AI assistant.")
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "question", description: "Question routes." }))

/**
 * The handlers use withQuestionErrors, a const that is declared further down. This works since
 * they reach it only while they handle a request, when the module has finished loading.
 */
export const QuestionHandlers = HttpApiBuilder.group(api.add(QuestionGroup), "question", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("QuestionHttpApi.list")(function* () {
      const questions = yield* Question
      // The outer yield* spans the whole conditional, so it runs whichever effect was chosen. The
      // other one is never run. Without the inner yield*, the condition would test the effect
      // itself, which is always truthy.
      return yield* (yield* isPlaceNamed) ? questions.list() : questions.listAll()
    }),
    reply: Effect.fn("QuestionHttpApi.reply")(({ params: { requestID }, payload: { answers } }) =>
      Question.use((questions) => withQuestionErrors(questions.reply({ requestID, answers })))
    ),
    reject: Effect.fn("QuestionHttpApi.reject")(({ params: { requestID } }) =>
      Question.use((questions) => withQuestionErrors(questions.reject(requestID)))
    )
  })
)

/**
 * Gives reply and reject their common result. The service succeeds with nothing, but the endpoints
 * declare a boolean, so success becomes true. A failure for "que_1" becomes a 404 with the message
 * "Question request not found: que_1".
 */
const withQuestionErrors = (step: Effect.Effect<void, ServiceError>) =>
  step.pipe(
    Effect.as(true),
    Effect.mapError(
      ({ requestID }) => new QuestionNotFoundError({ requestID, message: `Question request not found: ${requestID}` })
    )
  )
