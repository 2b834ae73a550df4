import { push } from "#desktop/shell/bridge/push.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import type { DesktopUpdates } from "./updates.ts"

export function updateHandlers(updates: DesktopUpdates) {
  /** By window. A page that is loaded again takes the place of the earlier one. */
  const subscriptions = new Map<string, () => void>()
  function end(id: string) {
    subscriptions.get(id)?.()
    subscriptions.delete(id)
  }

  return {
    "updater.check": updates.check,
    "updater.install": updates.install,
    "bridge.updaterSubscribe"({ id, window }) {
      end(id)
      window.once("closed", () => end(id))
      const stop = updates.subscribe((state) => push(window, "bridge.onUpdaterState", state))
      subscriptions.set(id, stop)
    },
    "bridge.updaterUnsubscribe": ({ id }) => end(id)
  } satisfies Partial<Handlers>
}
