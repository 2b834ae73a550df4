import { createEffect, createMemo, on } from "solid-js"
import { generateID } from "#common/identifier.ts"
import { isRecord } from "#common/json.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { snapshot } from "#renderer/kit/state.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

export const MAX_NOTIFICATIONS = 500
export const NOTIFICATION_TTL_MS = 30 * 24 * 60 * 60 * 1000

interface NotificationRecord {
  /** Used to merge the lists of several windows. */
  id: string
  type: "turn-complete" | "error"
  directory: string
  /** The id of the session, or "global" for an error without one. */
  session: string
  time: number
  viewed: boolean
  error?: unknown
}

export type NotificationRecords = ReturnType<typeof createNotificationRecords>

const NONE: readonly NotificationRecord[] = []

/** Stores the finished turns and errors of one server, and which of them the user has seen. */
export function createNotificationRecords(scope: ServerScope) {
  const [stored, update, ready] = persisted<{ list: NotificationRecord[] }>(
    Persist.shared({ ...Persist.serverGlobal(scope, "notification", ["notification.v1"]), migrate }),
    { list: [] }
  )

  createEffect(on(ready, () => update((draft) => (draft.list = pruneNotifications(draft.list)))))

  function append(record: Omit<NotificationRecord, "id">) {
    const added = { id: generateID("event"), ...record }
    update((draft) => (draft.list = pruneNotifications([...draft.list, snapshot(added)])))
  }

  function indexBy(field: "session" | "directory", keyOf: (value: string) => string) {
    const index = createMemo(() => Map.groupBy(stored.list, (record) => keyOf(record[field])))
    const all = (value: string): readonly NotificationRecord[] => index().get(keyOf(value)) ?? NONE
    const unseen = (value: string) => all(value).filter((record) => !record.viewed)

    function markViewed(value: string) {
      if (ready() && unseen(value).length === 0) return
      update((draft) => {
        for (const record of draft.list) if (keyOf(record[field]) === keyOf(value)) record.viewed = true
      })
    }

    return {
      all,
      unseen,
      unseenCount: (value: string) => unseen(value).length,
      unseenHasError: (value: string) => unseen(value).some((record) => record.type === "error"),
      markViewed
    }
  }

  return { ready, append, session: indexBy("session", (id) => id), project: indexBy("directory", pathKey) }
}

const pruneNotifications = (list: readonly NotificationRecord[]) =>
  list.filter((record) => record.time >= Date.now() - NOTIFICATION_TTL_MS).slice(-MAX_NOTIFICATIONS)

/** Adds an id to records of older versions. It is derived from the record, so that all windows create the same one. */
function migrate(stored: unknown) {
  if (!isRecord(stored) || !Array.isArray(stored["list"])) return stored
  const records = stored["list"].filter((record) => isRecord(record) && typeof record["directory"] === "string")
  return { ...stored, list: records.map((record, index) => ({ id: `${record.time}-${index}`, ...record })) }
}
