// The connection status of each workspace. Workspaces that were never connected have none.

import { generateID } from "#common/identifier.ts"
import { Event } from "#common/records/event.ts"
import type { ConnectionStatus } from "#common/records/workspace.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

/**
 * The map lives in the closure, so each call has its own statuses, while the events go to the bus
 * shared by the whole server.
 */
export function makeStatuses() {
  const statuses = new Map<string, ConnectionStatus["status"]>()
  return {
    of: (workspaceID: string) => statuses.get(workspaceID),
    all: (): readonly ConnectionStatus[] => Array.from(statuses, ([workspaceID, status]) => ({ workspaceID, status })),
    // Publishes nothing. The next set counts as a change, even with the same status as before.
    forget: (workspaceID: string) => void statuses.delete(workspaceID),
    /** Publishes an event if the status has changed. */
    set: (workspaceID: string, status: ConnectionStatus["status"]) => {
      if (statuses.get(workspaceID) === status) return
      // Stored before the event is emitted, so that a listener that reads the status in response
      // gets the new one.
      statuses.set(workspaceID, status)
      const payload = { id: generateID("event"), type: Event.WorkspaceStatus.type, properties: { workspaceID, status } }
      GlobalBus.emit({ directory: "global", workspace: workspaceID, payload })
    }
  }
}

export type Statuses = ReturnType<typeof makeStatuses>
