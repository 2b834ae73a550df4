/*
 * Turns two kinds of server event, a session going idle and a session error, into a stored record,
 * an optional sound and an optional system notification. The listener filters the events and hands
 * the rest to `reportTurnEnd`, which looks up the session, appends the record and then consults
 * the settings for sound and notification separately. The set of interrupted sessions is shared
 * between events, so that the idle event after an error isn't reported as a finished answer.
 */
import { onCleanup } from "solid-js"
import { isRecord } from "#common/json.ts"
import type { Session } from "#common/records/session.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import type { NotifyingWindow } from "#renderer/state/notification/notifying-window.ts"
import type { NotificationRecords } from "#renderer/state/notification/records.ts"
import { playSoundById } from "#renderer/state/sound/sound.ts"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"

interface TurnEnd {
  type: "turn-complete" | "error"
  directory: string
  sessionID: string | undefined
  error?: unknown
}

/** Records, plays a sound and notifies when a turn ends or fails. Ignores subagents' sessions. */
export function watchTurns({ sdk, sync }: ServerBundle, records: NotificationRecords, ownWindow: NotifyingWindow) {
  const platform = usePlatform()
  const settings = useSettings()
  const { t } = useLanguage()
  /** Sessions that have failed or were stopped. They become idle too, but without an answer. */
  const interruptedSessions = new Set<string>()
  // `reportTurnEnd` waits for a lookup, so it can resume after the cleanup and must then do
  // nothing.
  let isAlive = true
  onCleanup(() => (isAlive = false))

  sdk.event.listen(({ name: directory, details: { type, properties } }) => {
    // A session that works again starts a new turn, whose idle event counts as an answer.
    if (type === "session.status" && properties.status.type !== "idle") interruptedSessions.delete(properties.sessionID)
    if (type === "session.idle" && !interruptedSessions.has(properties.sessionID)) {
      void reportTurnEnd({ type: "turn-complete", directory, sessionID: properties.sessionID })
    }
    if (type !== "session.error") return
    const { sessionID, error } = properties
    // Comes before the check for a stop by the user, as a stopped turn must not be reported as
    // complete either.
    if (sessionID) interruptedSessions.add(sessionID)
    if (!isStoppedByUser(error)) void reportTurnEnd({ type: "error", directory, sessionID, error })
  })

  async function reportTurnEnd(end: TurnEnd) {
    if (!ownWindow.mayNotify()) return
    const { type, directory, sessionID, error } = end
    // Taken before the lookup, so that a slow one doesn't shift the recorded time.
    const time = Date.now()
    const session = await findSession(sessionID)
    // Without a session a completion is dropped, but an error is still reported, under "global" if
    // it has no session ID.
    if (!isAlive || session?.parentID || (!session && type === "turn-complete")) return

    // An error without a session ID must not count as viewed when no session is shown.
    const viewed = sessionID !== undefined && sessionID === ownWindow.shownSession()
    records.append({ type, directory, time, viewed, session: sessionID ?? "global", ...(error ? { error } : {}) })

    const channel = type === "error" ? "errors" : "agent"
    // The sound doesn't depend on the notification setting, which is checked only afterwards.
    if (settings.sounds[`${channel}Enabled`]()) void playSoundById(settings.sounds[channel]())
    if (!settings.notifications[channel]()) return
    const title = t(type === "error" ? "notification.session.error.title" : "notification.session.responseReady.title")
    void platform.notify(title, describe(session, error), () => ownWindow.openSession(directory, sessionID))
  }

  async function findSession(sessionID: string | undefined) {
    try {
      return sessionID ? await sync.session.resolve(sessionID) : undefined
    } catch (error) {
      console.warn(`[notification] could not look up ${sessionID}`, error)
      return undefined
    }
  }

  function describe(session: Session | undefined, error: unknown) {
    if (session) return sessionTitle(session.title) ?? t("command.session.new")
    return typeof error === "string" ? error : t("notification.session.error.fallbackDescription")
  }
}

const isStoppedByUser = (error: unknown) => isRecord(error) && error["name"] === "MessageAbortedError"
