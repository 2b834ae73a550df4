/*
 * Checks the order of root sessions against a fixed time, so the result doesn't depend on the
 * clock.
 */
import { expect, test } from "vitest"
import { sortedRootSessions } from "#renderer/layout/classic/sidebar/session/order.ts"
import { session } from "#renderer/test/records.ts"

test("running sessions keep their places, and the others are sorted by their last change", () => {
  const now = 10_000_000
  // A negative age puts the change after `now`: -900,000 gives 10,900,000. That is more than a
  // minute away, so such a session is sorted by its change, not among the running ones.
  const at = (id: string, created: number, age: number, more = {}) =>
    session(id, { time: { created, updated: now - age }, ...more })
  const sessions = [
    at("older at work", 1, 100),
    at("newer at work", 2, 50_000),
    at("later, by a clock that ran ahead", 1, -900_000),
    at("by a clock that ran ahead", 2, -899_999),
    at("long ago", 4, 900_000),
    at("an hour ago", 3, 360_000),
    at("child", 9, 0, { parentID: "long ago" }),
    session("archived", { time: { created: 9, updated: now, archived: now } })
  ]
  const titles = sortedRootSessions(sessions, now).map(({ id }) => id)
  const ahead = ["later, by a clock that ran ahead", "by a clock that ran ahead"]
  expect(titles).toEqual(["newer at work", "older at work", ...ahead, "an hour ago", "long ago"])
})
