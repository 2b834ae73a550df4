// Asks questions and takes the answers, for both runtimes. Each has its own list of open questions and its own events.

import { Deferred, Effect, Exit } from "effect"
import { generateID } from "#common/identifier.ts"
import type { QuestionAnswer, QuestionInfo, QuestionRequest, QuestionTool } from "#common/records/question.ts"
import { requestsOf, type WaitingList } from "#server/runtime/waiting.ts"
import { whileWaiting } from "#server/tool/watch.ts"

export type Answers = readonly QuestionAnswer[]

export interface QuestionInput {
  readonly sessionID: string
  readonly questions: readonly QuestionInfo[]
  readonly tool?: QuestionTool
}

interface SettledQuestion {
  readonly sessionID: string
  readonly requestID: string
}

interface Runtime<Rejected, NotFound> {
  readonly waiting: Effect.Effect<WaitingList<QuestionRequest, Answers, Rejected>>
  readonly publish: {
    readonly asked: (request: QuestionRequest) => Effect.Effect<unknown>
    readonly replied: (reply: SettledQuestion & { readonly answers: Answers }) => Effect.Effect<unknown>
    readonly rejected: (rejection: SettledQuestion) => Effect.Effect<unknown>
    /** The call was interrupted before the user answered. */
    readonly withdrawn: (rejection: SettledQuestion) => Effect.Effect<unknown>
  }
  readonly rejection: Rejected
  readonly notFound: (requestID: string) => NotFound
}

export function makeOpenQuestions<Rejected, NotFound>(runtime: Runtime<Rejected, NotFound>) {
  const { waiting, publish, rejection, notFound } = runtime

  /** Removes a question from the list. Fails if it is answered already, so that only the first answer counts. */
  const takeQuestion = Effect.fnUntraced(function* (requestID: string) {
    const list = yield* waiting
    const entry = list.get(requestID)
    if (entry === undefined) return yield* Effect.fail(notFound(requestID))
    list.delete(requestID)
    return { answer: entry.answer, settled: { sessionID: entry.request.sessionID, requestID } }
  })

  return {
    ask: Effect.fnUntraced(function* (input: QuestionInput) {
      const list = yield* waiting
      const request: QuestionRequest = { id: generateID("question"), ...input }
      const { id: requestID, sessionID } = request
      const answer = Deferred.makeUnsafe<Answers, Rejected>()
      return yield* Effect.uninterruptibleMask((restore) => {
        list.set(requestID, { request, answer })
        return Effect.andThen(publish.asked(request), restore(Deferred.await(answer)))
      }).pipe(
        Effect.onExit(() => (list.delete(requestID) ? publish.withdrawn({ sessionID, requestID }) : Effect.void)),
        whileWaiting
      )
    }),

    reply: ({ requestID, answers }: { readonly requestID: string; readonly answers: Answers }) =>
      Effect.flatMap(takeQuestion(requestID), ({ settled, answer }) =>
        Effect.ensuring(publish.replied({ ...settled, answers }), Deferred.succeed(answer, answers))
      ).pipe(Effect.asVoid, Effect.uninterruptible),

    reject: (requestID: string) =>
      Effect.flatMap(takeQuestion(requestID), ({ settled, answer }) =>
        Effect.ensuring(publish.rejected(settled), Deferred.done(answer, Exit.fail(rejection)))
      ).pipe(Effect.asVoid, Effect.uninterruptible),

    list: Effect.map(waiting, requestsOf)
  }
}
