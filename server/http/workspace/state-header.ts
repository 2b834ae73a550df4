// How a server that serves a workspace tells which state an answer has produced: the server that follows it passes the
// answer on once it knows that state too.

import { Effect, Record } from "effect"
import { HttpServerRequest, HttpServerResponse } from "effect/http"
import { isRecord, parseJson } from "#common/json.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { Flag } from "#server/runtime/flag.ts"

export const stateHeader = "x-kestrune-sync-state"

/** Nothing when the answer tells no state. */
export function readState(header: string | null) {
  const state = parseJson(header ?? "")
  return isRecord(state) ? Record.filter(state, (seq): seq is number => Number.isSafeInteger(seq)) : undefined
}

/** Adds the header to the answers of requests that may change something. */
export const makeFence = Effect.gen(function* () {
  if (Flag.KESTRUNE_WORKSPACE_ID === undefined) return <E, R>(app: App<E, R>) => app
  const events = yield* EventV2Bridge
  /** The newest last. */
  const latest = new Map<string, { readonly seq: number; readonly at: number }>()
  let count = 0
  const remember = events.listen(({ durable }) =>
    Effect.sync(() => {
      if (durable === undefined) return
      latest.delete(durable.aggregateID)
      latest.set(durable.aggregateID, { seq: durable.seq, at: ++count })
    })
  )
  yield* Effect.acquireRelease(remember, (stop) => stop)

  return <E, R>(app: App<E, R>): App<E, R | HttpServerRequest.HttpServerRequest> =>
    Effect.gen(function* () {
      const { method } = yield* HttpServerRequest.HttpServerRequest
      const start = count
      const answer = yield* app
      if (method === "GET" || method === "HEAD") return answer
      // Those of other requests at the same time do no harm.
      const changed = [...latest].filter(([, { at }]) => at > start).map(([id, { seq }]) => [id, seq] as const)
      return HttpServerResponse.setHeader(answer, stateHeader, JSON.stringify(Object.fromEntries(changed)))
    })
})

type App<E, R> = Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>
