// Keeps track of the days that have to be reported, and of their retries.

import { shanghaiDate } from "#desktop/cloud/shanghai-date.ts"
import { write } from "#desktop/shell/log/log.ts"

/** Sends a report, and resolves with the date that the backend has recorded. */
export type Report = (userID: string, observedAt: number) => Promise<unknown>

/**
 * One day's unconfirmed use. The entry is changed in place, and its identity tells a late answer
 * whether it still matters.
 */
interface Activity {
  observedAt: number
  inFlight: boolean
  retryAt: number
  retryDelayMs: number
}

const INITIAL_RETRY_MS = 30_000
const MAX_RETRY_MS = 30 * 60_000
/**
 * Limits how long an unconfirmed day is retried, counted from its last observed use.
 */
export const MAX_ACTIVITY_AGE_MS = 2 * 24 * 60 * 60_000

export function createDesktopActivityRecorder(report: Report) {
  /** The users whose activity is confirmed, by date. */
  const reported = new Map<string, Set<string>>()
  /** The unconfirmed activity of the current account, by date. */
  const pending = new Map<string, Activity>()
  let currentUserID: string | undefined

  // Pending entries carry no user, so they must go when the account changes, or they would be sent
  // in the next user's name. Confirmed days are stored per user and stay.
  function setCurrentUser(userID: string | undefined) {
    if (userID !== currentUserID) pending.clear()
    currentUserID = userID
  }

  async function send(userID: string, day: string, activity: Activity, now: number) {
    if (activity.inFlight || now < activity.retryAt) return
    activity.inFlight = true
    // Both values are set before the request, so a failure and an unexpected date need no handling
    // of their own. The pause counts from the start of the attempt: 30 seconds, then 60, 120, up
    // to 30 minutes.
    activity.retryAt = now + activity.retryDelayMs
    activity.retryDelayMs = Math.min(activity.retryDelayMs * 2, MAX_RETRY_MS)
    try {
      const recordedDate = await report(userID, activity.observedAt)
      // While waiting, the account may have changed or the entry may have expired. An answer for a
      // replaced entry must not confirm the new one. Another date leaves the day pending.
      if (recordedDate !== day || pending.get(day) !== activity) return
      pending.delete(day)
      reported.set(day, (reported.get(day) ?? new Set<string>()).add(userID))
    } catch (error) {
      write("network", "activity not reported", { day, reason: String(error) }, "debug")
    } finally {
      activity.inFlight = false
    }
  }

  return {
    async observe(userID: string | undefined, now: number) {
      setCurrentUser(userID)
      const day = shanghaiDate(now)
      if (!userID || reported.get(day)?.has(userID)) return
      // With retryAt set to now, a new entry passes the check in send at once.
      const activity = pending.get(day) ?? {
        observedAt: now,
        inFlight: false,
        retryAt: now,
        retryDelayMs: INITIAL_RETRY_MS
      }
      // Later use on the same day moves the time forward, so a retry reports the latest use.
      activity.observedAt = Math.max(activity.observedAt, now)
      pending.set(day, activity)
      await send(userID, day, activity, now)
    },

    async retry(userID: string | undefined, now: number) {
      setCurrentUser(userID)
      const oldest = now - MAX_ACTIVITY_AGE_MS
      // The dates are compared as text, which works because the year comes first: on 2026-03-04,
      // entries before 2026-03-02 go. This keeps the map from growing while the app runs for
      // weeks.
      for (const day of reported.keys()) if (day < shanghaiDate(oldest)) reported.delete(day)
      for (const [day, { observedAt }] of pending) if (observedAt < oldest) pending.delete(day)
      if (userID) await Promise.all([...pending].map(([day, activity]) => send(userID, day, activity, now)))
    }
  }
}
