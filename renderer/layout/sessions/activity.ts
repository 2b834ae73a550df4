// Tracks which sessions are running, and which have finished while the user was looking at another one.

import { type Accessor, createEffect, on, untrack } from "solid-js"
import type { SessionStatus } from "#common/records/session.ts"
import { createState } from "#renderer/kit/state.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

interface ActivityInput {
  statuses: Accessor<Readonly<Record<string, SessionStatus>>>
  selected: Accessor<string | undefined>
  events: Accessor<ServerSDK["event"]>
}

export function createSidebarSessionActivity(input: ActivityInput) {
  const [unreadMarks, updateMarks] = createState<Record<string, true>>({})
  const running = new Set<string>()
  const working = (id: string) => (input.statuses()[id]?.type ?? "idle") !== "idle"
  const markViewed = (id: string) => updateMarks((draft) => delete draft[id])

  function complete(id: string) {
    running.delete(id)
    if (id !== untrack(input.selected)) updateMarks((draft) => (draft[id] = true))
  }

  // A turn may begin and end between two updates of the statuses, so the events count too.
  function handleEvent({ type, properties }: ServerEvent) {
    switch (type) {
      case "session.execution.started":
        return running.add(properties.sessionID)
      case "session.execution.succeeded":
      case "session.execution.failed":
      case "session.execution.interrupted":
        return complete(properties.sessionID)
      case "session.status":
        if (properties.status.type !== "idle") return running.add(properties.sessionID)
        return running.has(properties.sessionID) && complete(properties.sessionID)
      case "session.idle":
        return running.has(properties.sessionID) && complete(properties.sessionID)
      case "session.deleted":
        running.delete(properties.info.id)
        return markViewed(properties.info.id)
      default:
        return undefined
    }
  }

  createEffect(
    on(input.events, (events) => {
      running.clear()
      events.listen(({ details }) => handleEvent(details))
    })
  )

  // A turn that ended during a gap in the event stream sends no event, but is missing in the new statuses.
  createEffect((before: readonly string[]) => {
    const runningIDs = Object.keys(input.statuses()).filter(working)
    for (const id of before) if (running.has(id) && !runningIDs.includes(id)) complete(id)
    for (const id of runningIDs) running.add(id)
    return runningIDs
  }, [])

  return { working, unread: (id: string) => unreadMarks[id] === true, markViewed }
}
