/*
 * Maps bridge calls to the update controller, and pushes its states to the windows that subscribe.
 */
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { createWindowSubscriptions } from "#desktop/shell/bridge/subscriptions.ts"
import type { DesktopUpdates } from "#desktop/shell/update/updates.ts"

export function updateHandlers(updates: DesktopUpdates) {
  // The unsubscribe function that subscribe returns is passed on, so that ending a window's
  // subscription can remove its listener.
  const subscriptions = createWindowSubscriptions((window) =>
    updates.subscribe((state) => pushEvent(window, "bridge.onUpdaterState", state))
  )
  return {
    "updater.check": updates.check,
    "updater.install": updates.install,
    "bridge.updaterSubscribe": subscriptions.start,
    "bridge.updaterUnsubscribe": subscriptions.end
  } satisfies Partial<Handlers>
}
