import { createEffect, createSignal, onCleanup, untrack } from "solid-js"
import type { PermissionRequest } from "#common/permission.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { createState } from "#renderer/kit/state.ts"
import { dismissToast, showToast, type ToastAction } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"
import type { ServerPermissionState } from "../permission/server.ts"
import { sessionLineage } from "../project/lineage.ts"
import { playSoundById } from "../sound/sound.ts"
import type { Audience } from "./audience.ts"

const COOL_DOWN_MS = 5000

const KINDS = {
  permission: { icon: "checklist", channel: "permissions" },
  question: { icon: "bubble-5", channel: "agent" }
} as const

/** Tells the user when a session waits for her permission or her answer. */
export function watchAsks(
  { sdk, sync }: ServerBundle,
  permission: () => Pick<ServerPermissionState, "ready" | "autoResponds">,
  audience: Audience
) {
  const [platform, settings, { t }] = [usePlatform(), useSettings(), useLanguage()]
  const sessions = sync.session
  /** By session. */
  const [alerts, update] = createState<Record<string, { time: number; toast: number | undefined }>>({})
  /** Requests that are answered without her so far. A review or a failed reply may yet leave one to her. */
  const [undecided, setUndecided] = createSignal<readonly { request: PermissionRequest; directory: string }[]>([])

  const isShown = (sessionID: string) =>
    sessionLineage(sessions.peek, sessionID).some((id) => id === audience.shownSession())
  const isWaiting = (sessionID: string) =>
    Boolean(sessions.data.permission[sessionID]?.length || sessions.data.question[sessionID]?.length)
  const isPending = ({ sessionID, id }: PermissionRequest) =>
    sessions.data.permission[sessionID]?.some((request) => request.id === id)

  sdk.event.listen(({ name: directory, details: { type, properties } }) => {
    if (type === "permission.asked") setUndecided((asks) => [...asks, { request: properties, directory }])
    if (type === "question.asked") alert("question", properties.sessionID, directory)
    if (type === "permission.replied" || type === "question.replied" || type === "question.rejected") {
      dismiss(properties.sessionID)
    }
  })

  createEffect(() => {
    if (undecided().length === 0 || !permission().ready()) return
    const pending = undecided().filter(({ request }) => isPending(request))
    const hers = pending.filter(({ request, directory }) => !permission().autoResponds(request, directory))
    const rest = pending.filter((ask) => !hers.includes(ask))
    if (rest.length < undecided().length) setUndecided(rest)
    for (const { request, directory } of hers) untrack(() => alert("permission", request.sessionID, directory))
  })

  // An ask can also end without a reply, as when its session is deleted or the server has started again.
  createEffect(() => {
    for (const [sessionID, { toast }] of Object.entries(alerts)) {
      if (!isWaiting(sessionID) || (toast !== undefined && isShown(sessionID))) untrack(() => dismiss(sessionID))
    }
  })
  onCleanup(() => Object.keys(alerts).forEach(dismiss))

  function alert(kind: keyof typeof KINDS, sessionID: string, directory: string) {
    const time = Date.now()
    if (time - (alerts[sessionID]?.time ?? 0) < COOL_DOWN_MS) return
    const { icon, channel } = KINDS[kind]
    const title = t(`notification.${kind}.title`)
    const description = t(`notification.${kind}.description`, {
      sessionTitle: sessionTitle(sessions.peek(sessionID)?.title) ?? t("command.session.new"),
      projectName: getFilename(directory)
    })
    const show = () => audience.show(directory, sessionID)

    if (audience.hasAttention()) {
      if (kind === "permission" && settings.sounds.permissionsEnabled()) {
        void playSoundById(settings.sounds.permissions())
      }
      if (settings.notifications[channel]()) void platform.notify(title, description, show)
    }

    dismiss(sessionID)
    const actions: ToastAction[] = [
      { label: t("notification.action.goToSession"), onClick: show },
      { label: t("common.dismiss"), onClick: "dismiss" }
    ]
    const toast = isShown(sessionID) ? undefined : showToast({ persistent: true, icon, title, description, actions })
    update((draft) => (draft[sessionID] = { time, toast }))
  }

  /** The next ask of this session alerts at once. */
  function dismiss(sessionID: string) {
    const toast = alerts[sessionID]?.toast
    if (toast !== undefined) dismissToast(toast)
    update((draft) => delete draft[sessionID])
  }
}
