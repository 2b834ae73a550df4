// Calls that wait for an answer of the user.

import { Deferred, Effect, type Exit } from "effect"

export interface Waiting<Request, Answer, E> {
  readonly request: Request
  readonly answer: Deferred.Deferred<Answer, E>
}

/** By the identifiers of the requests, in the order in which they were made. */
export type WaitingList<Request, Answer, E> = Map<string, Waiting<Request, Answer, E>>

/** When its scope closes, everybody who still waits gets the `ending`. */
export const makeWaitingList = <Request, Answer, E>(ending: Exit.Exit<Answer, E>) =>
  Effect.acquireRelease(
    Effect.sync((): WaitingList<Request, Answer, E> => new Map()),
    (waiting) =>
      Effect.sync(() => {
        for (const { answer } of waiting.values()) Deferred.doneUnsafe(answer, ending)
        waiting.clear()
      })
  )
