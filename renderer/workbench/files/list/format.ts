import type { Locale } from "#renderer/kit/language/texts.ts"

/** Returns the time for today, the day for this year, and otherwise the full date. */
export function formatTime(time: number, locale: Locale, now = Date.now()) {
  const date = new Date(time)
  const today = new Date(now)
  const formats = locale === "en" ? english : chinese
  if (date.getFullYear() !== today.getFullYear()) return formats.date.format(date)
  return (date.toDateString() === today.toDateString() ? formats.time : formats.day).format(date)
}

const formatsOf = (language: string) => ({
  time: new Intl.DateTimeFormat(language, { hour: "2-digit", minute: "2-digit", hourCycle: "h23" }),
  day: new Intl.DateTimeFormat(language, { month: "short", day: "numeric" }),
  date: new Intl.DateTimeFormat(language, { year: "numeric", month: "2-digit", day: "2-digit" })
})

const chinese = formatsOf("zh-CN")
const english = formatsOf("en")
