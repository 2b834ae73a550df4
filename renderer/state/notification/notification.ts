import { createSimpleContext } from "#renderer/kit/context.tsx"
import { usePermission } from "../permission/permission.ts"
import { createServerStates } from "../route/servers.ts"
import { watchAsks } from "./alerts.ts"
import { createAudience } from "./audience.ts"
import { createNotificationRecords } from "./records.ts"
import { watchTurns } from "./turns.ts"

export const { provider: NotificationProvider, use: useNotification } = createSimpleContext({
  name: "Notification",
  init: createNotification,
  gate: false
})

function createNotification() {
  const permission = usePermission()
  const { ensure, selected } = createServerStates("Notification", (bundle, key) => {
    const records = createNotificationRecords(bundle.sdk.scope)
    const audience = createAudience(key, bundle.sdk.scope)
    watchTurns(bundle, records, audience)
    watchAsks(bundle, () => permission.ensureServerState(key), audience)
    return records
  })

  const indexOf = (name: "session" | "project") => ({
    all: (key: string) => selected()[name].all(key),
    unseen: (key: string) => selected()[name].unseen(key),
    unseenCount: (key: string) => selected()[name].unseenCount(key),
    unseenHasError: (key: string) => selected()[name].unseenHasError(key),
    markViewed: (key: string) => selected()[name].markViewed(key)
  })

  return {
    ensureServerState: ensure,
    ready: () => selected().ready(),
    /** By session id. */
    session: indexOf("session"),
    /** By directory. */
    project: indexOf("project")
  }
}
