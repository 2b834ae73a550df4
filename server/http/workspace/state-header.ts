// Adds the state that a request has produced to its response. The server that forwards the request waits until it has
// received that state, too.

import { Effect, Record } from "effect"
import { HttpServerRequest, HttpServerResponse } from "effect/http"
import { isRecord, parseJson } from "#common/json.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { Flag } from "#server/runtime/flag.ts"

export const stateHeader = "x-kestrune-sync-state"

/** Returns undefined if the header is missing or invalid. */
export function readState(header: string | null) {
  const state = parseJson(header ?? "")
  return isRecord(state) ? Record.filter(state, (seq): seq is number => Number.isSafeInteger(seq)) : undefined
}

/** Adds the header to responses of requests that may change something. */
export const makeStateHeader = Effect.gen(function* () {
  if (Flag.KESTRUNE_WORKSPACE_ID === undefined) return <E, R>(app: App<E, R>) => app
  const events = yield* EventV2Bridge
  /** The latest sequence numbers, newest last. */
  const latest = new Map<string, { readonly seq: number; readonly at: number }>()
  let count = 0
  const startListening = events.listen(({ durable }) =>
    Effect.sync(() => {
      if (durable === undefined) return
      latest.delete(durable.aggregateID)
      latest.set(durable.aggregateID, { seq: durable.seq, at: ++count })
    })
  )
  yield* Effect.acquireRelease(startListening, (stop) => stop)

  return <E, R>(app: App<E, R>): App<E, R | HttpServerRequest.HttpServerRequest> =>
    Effect.gen(function* () {
      const { method } = yield* HttpServerRequest.HttpServerRequest
      const start = count
      const response = yield* app
      if (method === "GET" || method === "HEAD") return response
      // May include changes of concurrent requests, which does no harm.
      const changed = [...latest].filter(([, { at }]) => at > start).map(([id, { seq }]) => [id, seq] as const)
      return HttpServerResponse.setHeader(response, stateHeader, JSON.stringify(Object.fromEntries(changed)))
    })
})

type App<E, R> = Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>
