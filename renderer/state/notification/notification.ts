/*
 * Provides the notification records of each server and starts the watchers that fill them or alert
 * the user. Both watchers of a server share one window object, and so one lock, but only the turn
 * watcher receives the records. What the context returns reads the records of the selected server.
 */
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { watchPendingRequests } from "#renderer/state/notification/alerts.ts"
import { createNotifyingWindow } from "#renderer/state/notification/notifying-window.ts"
import { createNotificationRecords } from "#renderer/state/notification/records.ts"
import { watchTurns } from "#renderer/state/notification/turns.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { createServerStates } from "#renderer/state/route/servers.ts"

export const { provider: NotificationProvider, use: useNotification } = createSimpleContext({
  name: "Notification",
  init: createNotification,
  gate: false
})

function createNotification() {
  const permission = usePermission()
  const { ensure, selected } = createServerStates("Notification", (bundle, key) => {
    const records = createNotificationRecords(bundle.sdk.scope)
    const ownWindow = createNotifyingWindow(key, bundle.sdk.scope)
    watchTurns(bundle, records, ownWindow)
    // Passed as a function, so the permission state is looked up when a request is checked, not
    // during this setup.
    watchPendingRequests(bundle, () => permission.ensureServerState(key), ownWindow)
    return records
  })

  // Each method calls selected() anew, so a caller that keeps the object follows a change of
  // server.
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
    /** Takes a session id. */
    session: indexOf("session"),
    /** Takes a directory. */
    project: indexOf("project")
  }
}
