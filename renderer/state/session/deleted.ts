import type { Session } from "#common/session.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { createServerStates } from "../route/servers.ts"

/** Calls `hear` for every session that is deleted on a listed server, in whichever window or program. */
export function onSessionDeleted(hear: (session: Session, scope: ServerScope) => void) {
  createServerStates("Deletion", ({ sdk }) =>
    sdk.event.listen(({ details }) => {
      if (details.type === "session.deleted") hear(details.properties.info, sdk.scope)
    })
  )
}
