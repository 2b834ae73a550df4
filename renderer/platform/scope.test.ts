import { expect, test } from "vitest"
import { migrateLegacySessionStateKeys, SessionStateKey } from "#renderer/platform/scope.ts"

test("entries with older keys move to the local server, but don't replace entries that it already has", () => {
  const one = SessionStateKey.from("local", "slug/ses_1")
  const two = SessionStateKey.from("local", "slug")
  expect(migrateLegacySessionStateKeys({ "slug/ses_1": "old", [one]: "new", slug: "old" })).toEqual({
    [one]: "new",
    [two]: "old"
  })
})

test("a key can be split into its parts again, even if the server's key is a URL", () => {
  const parts = SessionStateKey.parse(SessionStateKey.from("http://lab:4096/x", "slug/ses_1"))
  expect(parts).toMatchObject({ scope: "http://lab:4096/x", slug: "slug", sessionID: "ses_1" })
})
