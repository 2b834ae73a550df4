import { expect, test } from "vitest"
import { SESSION_RECENT_WINDOW, trimSessions } from "#renderer/sync/directory/trim.ts"
import { session } from "#renderer/test/records.ts"

test("a list keeps its newest and recent roots, their children, and needed sessions", () => {
  const at = (id: string, updated: number, parentID?: string) =>
    session(id, { time: { created: 1, updated }, ...(parentID && { parentID }) })
  const sessions = [
    at("newest", 300),
    at("recent", 101),
    at("at-cutoff", 100),
    at("needed", 1),
    at("child-of-kept", 1, "newest"),
    at("child-of-dropped", 1, "at-cutoff"),
    at("child-recent", 200, "at-cutoff"),
    session("archived", { time: { created: 1, updated: 400, archived: 400 } })
  ]
  const kept = trimSessions(sessions, { limit: 1, needed: new Set(["needed"]), now: SESSION_RECENT_WINDOW + 100 })
  expect(kept.map(({ id }) => id)).toEqual(["child-of-kept", "child-recent", "needed", "newest", "recent"])
})
