// Requests that wait for the user's answer.

import { Deferred, Effect, type Exit } from "effect"

export interface WaitingRequest<Request, Answer, E> {
  readonly request: Request
  readonly answer: Deferred.Deferred<Answer, E>
}

/** Open requests by id, oldest first. */
export type WaitingList<Request, Answer, E> = Map<string, WaitingRequest<Request, Answer, E>>

/** When the scope closes, all waiting requests end with `ending`. */
export const makeWaitingList = <Request, Answer, E>(ending: Exit.Exit<Answer, E>) =>
  Effect.acquireRelease(
    Effect.sync((): WaitingList<Request, Answer, E> => new Map()),
    (waiting) =>
      Effect.sync(() => {
        for (const { answer } of waiting.values()) Deferred.doneUnsafe(answer, ending)
        waiting.clear()
      })
  )
