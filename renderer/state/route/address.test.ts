/*
 * Builds addresses, parses them again with `routeOf`, and checks that incomplete or undecodable
 * ones lead home.
 */
import { expect, test } from "vitest"
import { base64Encode } from "#renderer/platform/base64.ts"
import {
  draftHref,
  legacyNewSessionHref,
  legacySessionHref,
  routeOf,
  sessionHref
} from "#renderer/state/route/address.ts"

const slug = base64Encode("/论文")

// `/settings/session` has the form of a legacy address, whose first segment is an encoded
// directory. It leads home only because `decodeSegment` rejects `settings`.
test.each([
  [sessionHref("http://主机:4096/a", "ses_1"), { type: "session", sessionId: "ses_1", server: "http://主机:4096/a" }],
  [legacySessionHref("/论文", "ses_1"), { type: "session", sessionId: "ses_1" }],
  [draftHref("a&b"), { type: "draft", draftID: "a&b" }],
  [legacyNewSessionHref("/论文", "a&b"), { type: "draft", draftID: "a&b" }],
  [legacyNewSessionHref("/论文"), { type: "dir-new-sesssion", dir: "/论文", dirBase64: slug }],
  ["/new-session", { type: "home" }],
  [`/server/${slug}/session`, { type: "home" }],
  ["/server/!/session/ses_1", { type: "home" }],
  ["/settings/session", { type: "home" }]
])("the address %s is parsed as %j", (href, route) => {
  expect(routeOf(href)).toEqual(route)
})
