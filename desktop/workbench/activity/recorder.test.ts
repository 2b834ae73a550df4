/*
 * Drives the activity recorder with made-up times instead of fake timers, since observe and retry
 * both take the current time as an argument. Each test gets a fresh recorder from open and
 * compares the calls that its report function has received.
 */
import { expect, test, vi } from "vitest"
import { shanghaiDate } from "#desktop/cloud/shanghai-date.ts"
import {
  createDesktopActivityRecorder,
  MAX_ACTIVITY_AGE_MS,
  type Report
} from "#desktop/workbench/activity/recorder.ts"

const MORNING = Date.parse("2026-03-01T09:00:00+08:00")
/**
 * This is 16:00 UTC on 1 March, the same UTC day as MORNING. Days split by UTC would therefore
 * yield no second report for 甲.
 */
const MIDNIGHT = Date.parse("2026-03-02T00:00:00+08:00")

/**
 * By default the backend confirms the day of the observation, which is what ends the retries.
 */
function open(answer: Report = async (_, observedAt) => shanghaiDate(observedAt)) {
  const report = vi.fn(answer)
  return { ...createDesktopActivityRecorder(report), reports: report.mock.calls }
}

test("each day (in Shanghai) is reported once per account, and nothing while signed out", async () => {
  const { observe, retry, reports } = open()
  // The last 甲 comes after a switch to 乙 and back. It sends nothing, because confirmed days
  // survive a change of account.
  for (const user of [undefined, "甲", "甲", "乙", "甲"]) await observe(user, MORNING)
  for (const now of [MIDNIGHT - 1, MIDNIGHT, MIDNIGHT + 1]) await observe("甲", now)
  await retry("甲", MIDNIGHT + 3_600_000)
  expect(reports).toEqual([
    ["甲", MORNING],
    ["乙", MORNING],
    ["甲", MIDNIGHT]
  ])
})

test.each<[string, Report]>([
  ["confirms another day", async () => "2026-02-28"],
  ["fails", () => Promise.reject(new Error("offline"))]
])(
  "if the backend %s, reports are retried with pauses of up to half an hour, until the day is too old",
  async (_, answer) => {
    const { observe, retry, reports } = open(answer)
    const seconds = [0]
    await observe("甲", MORNING)
    // Runs for three days in steps of 15 seconds, well past the age limit of two days.
    for (let passed = 0; passed < MAX_ACTIVITY_AGE_MS * 1.5; passed += 15_000) {
      await retry("甲", MORNING + passed)
      if (reports.length > seconds.length) seconds.push(passed / 1000)
    }
    // The reports go out at 0, 30, 90, 210, 450 seconds and so on, and the differences are the
    // pauses.
    const pauses = seconds.slice(1, 9).map((second, index) => second - seconds[index]!)
    expect(pauses).toEqual([30, 60, 120, 240, 480, 960, 1800, 1800])
    expect(seconds.at(-1)).toBeLessThanOrEqual(MAX_ACTIVITY_AGE_MS / 1000)
  }
)

test("a pending report is not sent twice, and doesn't count for the next account", async () => {
  const answer = Promise.withResolvers<string>()
  const { observe, retry, reports } = open(() => answer.promise)
  const first = observe("甲", MORNING)
  // A minute is past the first pause of 30 seconds, so only the report in flight holds this one
  // back.
  await retry("甲", MORNING + 60_000)
  // The switch drops the entry of 甲, and 乙 has nothing pending yet, so nothing is sent.
  await retry("乙", MORNING + 120_000)
  answer.resolve("2026-03-01")
  await first
  await observe("乙", MORNING + 180_000)
  expect(reports).toEqual([
    ["甲", MORNING],
    ["乙", MORNING + 180_000]
  ])
})
