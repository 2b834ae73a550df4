import { expect, test } from "vitest"
import { createSessionWindowRoutes } from "#desktop/shell/window/session-route.ts"

const routes = createSessionWindowRoutes(() => ({}))

test.each([
  " /a/session/ses_1",
  "/a/session/ses_1\n",
  "/a/session/msg_1",
  "/a/session/ses_1/x",
  `/${"a".repeat(8178)}/session/ses_1`
])("route %# is refused", (route) => expect(() => routes.open(route, "her")).toThrow("Invalid session route"))

test("a route is handed over once, and to no other account", () => {
  const [first, second] = [routes.open("/a/session/ses_1", "her"), routes.open("/server/a-b/session/ses_2", "her")]
  expect([routes.consume(first, "her"), routes.consume(first, "her")]).toEqual(["/a/session/ses_1", undefined])
  expect([routes.consume(second, "him"), routes.consume(second, "her")]).toEqual([undefined, undefined])
})
