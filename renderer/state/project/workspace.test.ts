/*
 * Checks the order of workspaces and the walks from a sandbox to its project and from a session to
 * its ancestors.
 */
import { expect, test } from "vitest"
import { childSessionOnPath, sessionLineage } from "#renderer/state/project/lineage.ts"
import { effectiveWorkspaceOrder, projectForSession, rootFor } from "#renderer/state/project/workspace.ts"

test("workspaces are sorted in the user's order with their current spelling, and new ones come last", () => {
  // `/b` and `/b/` share a key, and the spelling listed first among the directories wins. `/gone`
  // occurs only in the order, so it drops out.
  const order = effectiveWorkspaceOrder("/r", ["/r/", "/a", "/b", "/c", "/b/"], ["/b/", "/gone", "/r", "/a", "/b"])
  expect(order).toEqual(["/r", "/b", "/a", "/c"])
})

test("a sandbox is resolved to its project, and a cycle of sandboxes to itself", () => {
  const projects = [
    { id: "1", worktree: "/p", sandboxes: ["/s"] },
    { id: "2", worktree: "/s", sandboxes: ["/t"] }
  ]
  expect(rootFor("/t", projects)).toBe("/p")
  // The walk goes from `/s` to `/p`, `/t` and back to `/s`, so it returns its start.
  expect(rootFor("/s", [...projects, { worktree: "/t", sandboxes: ["/p"] }])).toBe("/s")
  expect(projectForSession({ projectID: "2", directory: "/p" }, projects)?.id).toBe("2")
  expect(projectForSession({ projectID: "3", directory: "/t/" }, projects)?.id).toBe("2")
})

test("a cycle of parent sessions doesn't cause an endless loop", () => {
  const sessions = [
    { id: "a", parentID: "c" },
    { id: "b", parentID: "a" },
    { id: "c", parentID: "b" }
  ]
  expect(sessionLineage((id) => sessions.find((session) => session.id === id), "c")).toEqual(["c", "b", "a"])
  // From `c` the lineage is c, b, a, and `b` stands before the root. From `a` the root comes
  // first, with nothing before it.
  expect(["c", "a"].map((active) => childSessionOnPath(sessions, "a", active)?.id)).toEqual(["b", undefined])
  expect(childSessionOnPath(sessions, "other", "c")).toBeUndefined()
})
