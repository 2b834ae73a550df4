import type { Session } from "#common/records/session.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { createServerStates } from "#renderer/state/route/servers.ts"
import { createEmitter } from "#renderer/sync/server/event/emitter.ts"

type Deleted = Pick<Session, "id" | "directory">

const missedDeletions = createEmitter<{ deletion: { session: Deleted; scope: ServerScope } }>()

/** Reports a session that was deleted while no page was open, so that its event was missed. */
export const reportMissedDeletion = (session: Deleted, scope: ServerScope) =>
  missedDeletions.emit("deletion", { session, scope })

/** Calls `onDeleted` for each session that is deleted on a listed server, by any window or program. */
export function onSessionDeleted(onDeleted: (session: Deleted, scope: ServerScope) => void) {
  missedDeletions.on("deletion", ({ session, scope }) => onDeleted(session, scope))
  createServerStates("Deletion", ({ sdk }) =>
    sdk.event.listen(({ details }) => {
      if (details.type === "session.deleted") onDeleted(details.properties.info, sdk.scope)
    })
  )
}
