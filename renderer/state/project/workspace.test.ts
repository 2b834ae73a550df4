import { expect, test } from "vitest"
import { childSessionOnPath, sessionLineage } from "#renderer/state/project/lineage.ts"
import { effectiveWorkspaceOrder, projectForSession, rootFor } from "#renderer/state/project/workspace.ts"

test("workspaces stand in the user's order, in their present spelling, and new ones last", () => {
  const order = effectiveWorkspaceOrder("/r", ["/r/", "/a", "/b", "/c", "/b/"], ["/b/", "/gone", "/r", "/a", "/b"])
  expect(order).toEqual(["/r", "/b", "/a", "/c"])
})

test("a sandbox leads to its project, and a circle nowhere", () => {
  const projects = [
    { id: "1", worktree: "/p", sandboxes: ["/s"] },
    { id: "2", worktree: "/s", sandboxes: ["/t"] }
  ]
  expect(rootFor("/t", projects)).toBe("/p")
  expect(rootFor("/s", [...projects, { worktree: "/t", sandboxes: ["/p"] }])).toBe("/s")
  expect(projectForSession({ projectID: "2", directory: "/p" }, projects)?.id).toBe("2")
  expect(projectForSession({ projectID: "3", directory: "/t/" }, projects)?.id).toBe("2")
})

test("the way to the root ends at a circle", () => {
  const sessions = [
    { id: "a", parentID: "c" },
    { id: "b", parentID: "a" },
    { id: "c", parentID: "b" }
  ]
  expect(sessionLineage((id) => sessions.find((session) => session.id === id), "c")).toEqual(["c", "b", "a"])
  expect(["c", "a"].map((active) => childSessionOnPath(sessions, "a", active)?.id)).toEqual(["b", undefined])
  expect(childSessionOnPath(sessions, "other", "c")).toBeUndefined()
})
