/*
 * Turns pending permission requests and questions into toasts, sounds and system notifications. A
 * memo lists the sessions that need the user, and each of them gets its own watcher, which lives
 * until the session leaves the list. The watcher shows a toast unless the session is open, while
 * sound and system notification depend on the window's right to notify and on a cool-down.
 */
import { type Accessor, createEffect, createMemo, createSignal, mapArray, on, onCleanup } from "solid-js"
import { getFilename } from "#renderer/kit/path.ts"
import { dismissToast, showToast, type ToastAction } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import type { NotifyingWindow } from "#renderer/state/notification/notifying-window.ts"
import type { ServerPermissionState } from "#renderer/state/permission/server.ts"
import { sessionLineage } from "#renderer/state/project/lineage.ts"
import { playSoundById } from "#renderer/state/sound/sound.ts"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"

/**
 * Applies per session and only to sounds and system notifications. A second request after 3
 * seconds still replaces the toast, but silently.
 */
const COOL_DOWN_MS = 5000

const KINDS = {
  permission: { icon: "checklist", channel: "permissions" },
  question: { icon: "bubble-5", channel: "agent" }
} as const

interface PendingRequest {
  kind: keyof typeof KINDS
  id: string
  directory: string
}

/**
 * Notifies the user when a session waits for a permission or an answer. Follows the pending requests instead of their
 * events, because a request may come during a lost connection, or need the user only after an automatic reply has
 * failed.
 */
export function watchPendingRequests(
  { sync: { session: sessions } }: ServerBundle,
  permission: () => Pick<ServerPermissionState, "ready" | "autoResponds">,
  ownWindow: NotifyingWindow
) {
  const platform = usePlatform()
  const settings = useSettings()
  const { t } = useLanguage()
  const { data } = sessions
  // Merging the keys lists a session once even if it has both kinds of request. A session whose
  // lists are empty is filtered out.
  const waitingSessions = createMemo(() => Object.keys({ ...data.permission, ...data.question }).filter(newestRequest))
  // The ids are strings, so a further request in the same session keeps its watcher, and with it
  // the cool-down and the toast id.
  createEffect(mapArray(waitingSessions, (sessionID) => alertWhileWaiting(sessionID, () => newestRequest(sessionID))))

  function newestRequest(sessionID: string): PendingRequest | undefined {
    const question = data.question[sessionID]?.at(-1)
    // No permission request counts before the permission state is ready, as it may still be
    // answered automatically.
    const request = data.permission[sessionID]?.findLast(
      (request) => permission().ready() && !permission().autoResponds(request)
    )
    // A permission goes before a question, even if the question is newer.
    const id = (request ?? question)?.id
    // A session that isn't loaded yet may still have its directory in the activity list. Without a
    // directory there is no alert.
    const directory = id && (sessions.peek(sessionID)?.directory ?? sessions.activity.active().get(sessionID))
    return id && directory ? { kind: request ? "permission" : "question", id, directory } : undefined
  }

  function alertWhileWaiting(sessionID: string, newest: Accessor<PendingRequest | undefined>) {
    // Comparing ids keeps an updated copy of the same request from alerting again.
    const pendingRequest = createMemo(newest, undefined, { equals: (a, b) => a?.id === b?.id })
    // A session also counts as shown while one of its ancestors is open.
    const isShown = createMemo(() =>
      sessionLineage(sessions.peek, sessionID).some((id) => id === ownWindow.shownSession())
    )
    let lastAlertAt = 0
    let toastID: number | undefined
    const dismiss = () => toastID !== undefined && dismissToast(toastID)

    function showAlert({ kind, directory }: PendingRequest) {
      const { icon, channel } = KINDS[kind]
      const title = t(`notification.${kind}.title`)
      const description = t(`notification.${kind}.description`, {
        sessionTitle: sessionTitle(sessions.peek(sessionID)?.title) ?? t("command.session.new"),
        projectName: getFilename(directory)
      })
      const show = () => ownWindow.openSession(directory, sessionID)
      const actions: ToastAction[] = [
        { label: t("notification.action.goToSession"), onClick: show },
        { label: t("common.dismiss"), onClick: "dismiss" }
      ]
      // Only one toast id is kept, so the old toast must go before the id is overwritten.
      dismiss()
      if (!isShown()) toastID = showToast({ subjectID: sessionID, persistent: true, icon, title, description, actions })

      // A window that may not notify returns before the time is set, so its cool-down doesn't
      // start.
      if (!ownWindow.mayNotify() || Date.now() - lastAlertAt < COOL_DOWN_MS) return
      lastAlertAt = Date.now()
      const { sounds, notifications } = settings
      if (kind === "permission" && sounds.permissionsEnabled()) void playSoundById(sounds.permissions())
      if (notifications[channel]()) void platform.notify(title, description, show)
    }

    // After a start or a reconnect, the request may be known before the session's title and parents.
    const [isLookedUp, setLookedUp] = createSignal(false)
    // A failed lookup also ends the wait, and the alert then uses the fallback title.
    sessions.lineage
      .resolve(sessionID)
      .catch((error: unknown) => console.warn(`[notification] could not look up ${sessionID}`, error))
      .finally(() => setLookedUp(true))

    // Only these two sources are tracked. A changed title, setting or route doesn't repeat the
    // alert.
    createEffect(
      on([pendingRequest, isLookedUp], ([request, isLookedUp]) => request && isLookedUp && showAlert(request))
    )
    // Leaving the session again doesn't bring the toast back. Only a new request does.
    createEffect(on(isShown, (isShown) => isShown && dismiss()))
    onCleanup(dismiss)
  }
}
