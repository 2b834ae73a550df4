type DocumentGroup = (typeof documentGroups)[number]
type Time = string | null | undefined

export const documentGroups = ["today", "yesterday", "week", "month", "older"] as const

const DAYS_BACK = { today: 0, yesterday: 1, week: 6, month: 29 }
const CLOCK = { hour: "2-digit", minute: "2-digit", hourCycle: "h23" } as const
const DAY = { year: "numeric", month: "2-digit", day: "2-digit" } as const
const STYLES = { clock: CLOCK, day: DAY, full: { ...DAY, ...CLOCK } }

/** Returns 0 if the time is missing or invalid. */
export const timeMs = (time: Time) => Date.parse(time ?? "") || 0

export function documentGroup(time: Time, now = new Date()): DocumentGroup {
  // Counts calendar days, because a day has 23 or 25 hours when daylight saving time changes.
  const midnight = (daysBack: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysBack).getTime()
  return documentGroups.find((group) => group !== "older" && timeMs(time) >= midnight(DAYS_BACK[group])) ?? "older"
}

export const formatTime = (time: Time, locale: string, style: keyof typeof STYLES) =>
  timeMs(time) ? new Date(timeMs(time)).toLocaleString(locale, STYLES[style]) : undefined
