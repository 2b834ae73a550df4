// Routes for questions of the second runtime that the agent waits for.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { QuestionReply, QuestionRequest } from "#common/records/question.ts"
import { api, operation } from "#server/http/route.ts"
import { QuestionNotFoundError } from "#server/http/routes/question.ts"
import { Located, LocationMiddleware, withLocation } from "#server/http/v2/location.ts"
import { SessionLocationMiddleware } from "#server/http/v2/session-location.ts"
import { LocationQuery } from "#server/http/workspace/routing.ts"
import { QuestionV2 } from "#server/tool/v2/question/question.ts"

const text = Schema.String
const requestParams = { sessionID: text, requestID: text }
const path = "/api/session/:sessionID/question"
/**
 * These two constants are named after the endpoint options so that reply and reject can use the
 * shorthand. Both routes answer without content and have one declared error.
 */
const success = HttpApiSchema.NoContent
const error = QuestionNotFoundError

/**
 * The group's middleware applies to the endpoints added before it, so the three session routes
 * find their location through the session. The route for a whole location is added afterwards and
 * brings its own LocationMiddleware. Moved above the call, it would also get the session
 * middleware, although its path names no session.
 */
export const QuestionGroupV2 = HttpApiGroup.make("server.question")
  .add(
    HttpApiEndpoint.get("list", path, {
      params: { sessionID: text },
      success: Schema.Struct({ data: Schema.Array(QuestionRequest) })
    }).annotateMerge(
      operation(
        "v2.session.question.list",
        "List session question requests",
        "Retrieve pending question requests owned by a session."
      )
    ),
    HttpApiEndpoint.post("reply", `${path}/:requestID/reply`, {
      params: requestParams,
      payload: QuestionReply,
      success,
      error
    }).annotateMerge(
      operation(
        "v2.session.question.reply",
        "Reply to pending question request",
        "Answer a pending question request owned by a session."
      )
    ),
    HttpApiEndpoint.post("reject", `${path}/:requestID/reject`, {
      params: requestParams,
      success,
      error
    }).annotateMerge(
      operation(
        "v2.session.question.reject",
        "Reject pending question request",
        "Reject a pending question request owned by a session."
      )
    )
  )
  .middleware(SessionLocationMiddleware)
  .add(
    HttpApiEndpoint.get("requests", "/api/question/request", {
      query: LocationQuery,
      success: Located(Schema.Array(QuestionRequest))
    })
      .middleware(LocationMiddleware)
      .annotateMerge(
        operation(
          "v2.question.request.list",
          "List pending question requests",
          "Retrieve pending question requests for a location. Those of a session need no location."
        )
      )
  )
  .annotateMerge(OpenApi.annotations({ title: "questions", description: "Experimental question routes." }))

/**
 * The requests and list handlers read the same service list; the first sends all of it with the
 * location, the second only the part of one session. Replying and rejecting differ in just the
 * step that they hand to answerQuestion, which does the checking for both.
 */
export const QuestionHandlersV2 = HttpApiBuilder.group(api.add(QuestionGroupV2), "server.question", (handlers) =>
  handlers.handleAll({
    requests: Effect.fn("QuestionV2HttpApi.requests")(() =>
      withLocation(QuestionV2.use((questions) => questions.list()))
    ),
    list: Effect.fn("QuestionV2HttpApi.list")(function* ({ params }) {
      // A session without pending questions gives an empty array and no error.
      return { data: yield* ownRequests(params.sessionID) }
    }),
    reply: Effect.fn("QuestionV2HttpApi.reply")(({ params, payload: { answers } }) =>
      answerQuestion(params, (questions, requestID) => questions.reply({ requestID, answers }))
    ),
    reject: Effect.fn("QuestionV2HttpApi.reject")(({ params }) =>
      answerQuestion(params, (questions, requestID) => questions.reject(requestID))
    )
  })
)

/**
 * Narrows the pending questions to one session by filtering the service's full list. It serves the
 * list route as its result and answerQuestion as its ownership check, so a change to the filter
 * changes who may answer a question.
 */
const ownRequests = (sessionID: string) =>
  Effect.map(
    QuestionV2.use((questions) => questions.list()),
    (requests) => requests.filter((request) => request.sessionID === sessionID)
  )

/** Answers a question. Fails if it belongs to another session. */
const answerQuestion = Effect.fnUntraced(function* (
  { sessionID, requestID }: { readonly sessionID: string; readonly requestID: string },
  step: (questions: QuestionV2["Service"], requestID: string) => Effect.Effect<void, unknown>
) {
  // The error is created up front because both ways of failing below use it. Creating it has no
  // effect until it is yielded or returned from mapError.
  const notFound = new QuestionNotFoundError({ requestID, message: `Question request not found: ${requestID}` })
  // This check has to come before the step, which gets only the request ID and no session. If q1
  // belongs to session "a" and is answered under "b", the filtered list does not contain q1 and
  // the request fails before anything changes. A question that is no longer pending fails in the
  // same way.
  if (!(yield* ownRequests(sessionID)).some(({ id }) => id === requestID)) return yield* notFound
  // The step may fail with anything, as its type says, while the endpoints declare just
  // QuestionNotFoundError. Each typed failure is therefore replaced by it, which also covers a
  // question that is settled between the check and this call.
  yield* Effect.mapError(
    QuestionV2.use((questions) => step(questions, requestID)),
    () => notFound
  )
})
