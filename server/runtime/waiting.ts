// Requests that wait for the user's answer.

import { Deferred, Effect, type Exit } from "effect"
import { currentInstance, type Instance, InstanceRef } from "#server/runtime/instance/instance.ts"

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

/** Finds the open requests of all folders, for clients that don't know in which one a request waits. */
export function makeWaitingFolders<Request, Answer, E>() {
  const folders = new Map<WaitingList<Request, Answer, E>, Instance>()
  return {
    /** Makes the list of the current folder. */
    makeList: (ending: Exit.Exit<Answer, E>) =>
      Effect.gen(function* () {
        const waiting = yield* makeWaitingList<Request, Answer, E>(ending)
        folders.set(waiting, yield* currentInstance)
        yield* Effect.addFinalizer(() => Effect.sync(() => folders.delete(waiting)))
        return waiting
      }),
    listAll: () => Effect.sync(() => [...folders.keys()].flatMap(requestsOf)),
    /** Runs an answer to a request in the folder in which that waits. */
    inFolderOf: <A, F, R>(requestID: string, answer: Effect.Effect<A, F, R>) =>
      Effect.suspend(() => {
        const [, instance] = [...folders].find(([waiting]) => waiting.has(requestID)) ?? []
        return instance === undefined ? answer : Effect.provideService(answer, InstanceRef, instance)
      })
  }
}

export const requestsOf = <Request, Answer, E>(waiting: WaitingList<Request, Answer, E>) =>
  Array.from(waiting.values(), ({ request }) => request)
