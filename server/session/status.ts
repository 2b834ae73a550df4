// Knows whether a session is idle, busy, or waiting for a retry.

import { Context, Effect, Layer } from "effect"
import { Event } from "#common/records/event.ts"
import type { SessionStatus as Status } from "#common/records/session.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class SessionStatus extends Context.Service<
  SessionStatus,
  {
    readonly get: (sessionID: string) => Effect.Effect<Status>
    /** The sessions of the instance that are not idle. */
    readonly list: () => Effect.Effect<Readonly<Record<string, Status>>>
    /** Like `list`, for all open folders. */
    readonly listAll: () => Effect.Effect<Readonly<Record<string, Status>>>
    /** Returns a function that marks a session of the instance as busy, without publishing that. */
    readonly marker: Effect.Effect<(sessionID: string) => void>
    /** Publishes the status, even if it hasn't changed. */
    readonly set: (sessionID: string, status: Status) => Effect.Effect<void>
  }
>()("@kestrune/SessionStatus") {
  static readonly layer = Layer.effect(SessionStatus, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionStatus,
    layer: SessionStatus.layer,
    dependencies: [EventV2Bridge.node]
  })
}

function* make() {
  const events = yield* EventV2Bridge
  const statusesOfFolders = new Set<ReadonlyMap<string, Status>>()
  /** The status of each session. Idle sessions are missing. */
  const state = yield* perInstance(
    Effect.gen(function* () {
      const statuses = new Map<string, Status>()
      statusesOfFolders.add(statuses)
      yield* Effect.addFinalizer(() => Effect.sync(() => statusesOfFolders.delete(statuses)))
      return statuses
    })
  )

  return SessionStatus.of({
    get: Effect.fn("SessionStatus.get")(function* (sessionID) {
      return (yield* state).get(sessionID) ?? { type: "idle" }
    }),
    list: Effect.fn("SessionStatus.list")(function* () {
      return Object.fromEntries(yield* state)
    }),
    marker: Effect.map(state, (statuses) => (sessionID) => void statuses.set(sessionID, { type: "busy" })),
    listAll: () => Effect.sync(() => Object.fromEntries([...statusesOfFolders].flatMap((statuses) => [...statuses]))),
    set: Effect.fn("SessionStatus.set")(function* (sessionID, status) {
      const statuses = yield* state
      if (status.type === "idle") statuses.delete(sessionID)
      else statuses.set(sessionID, status)
      yield* events.publish(Event.SessionStatus, { sessionID, status })
      if (status.type === "idle") yield* events.publish(Event.SessionIdle, { sessionID })
    })
  })
}
