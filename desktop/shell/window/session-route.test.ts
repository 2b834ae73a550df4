/*
 * Checks which routes are refused, and that asking for a route uses it up.
 */
import { expect, test } from "vitest"
import { createSessionWindowRoutes } from "#desktop/shell/window/session-route.ts"

/**
 * Each call returns a new object, so every route has its own window.
 */
const routes = createSessionWindowRoutes(() => ({}))

// The last route fits the pattern, but has 1 + 8178 + 14 = 8193 characters, one too many.
test.each([
  " /a/session/ses_1",
  "/a/session/ses_1\n",
  "/a/session/msg_1",
  "/a/session/ses_1/x",
  `/${"a".repeat(8178)}/session/ses_1`
])("route %# is refused", (route) => expect(() => routes.open(route, "ada")).toThrow("Invalid session route"))

test("a route is delivered once, and only to the account that has requested it", () => {
  const first = routes.open("/a/session/ses_1", "ada")
  const second = routes.open("/server/a-b/session/ses_2", "ada")
  expect([routes.consume(first, "ada"), routes.consume(first, "ada")]).toEqual(["/a/session/ses_1", undefined])
  expect([routes.consume(second, "ben"), routes.consume(second, "ada")]).toEqual([undefined, undefined])
})
