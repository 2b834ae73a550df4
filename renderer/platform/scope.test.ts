import { expect, test } from "vitest"
import { migrateLegacySessionStateKeys, SessionStateKey } from "#renderer/platform/scope.ts"

test("older keys go to the local server, and never over an entry that it has", () => {
  const [one, two] = [SessionStateKey.from("local", "slug/ses_1"), SessionStateKey.from("local", "slug")]
  expect(migrateLegacySessionStateKeys({ "slug/ses_1": "old", [one]: "new", slug: "old" })).toEqual({
    [one]: "new",
    [two]: "old"
  })
})

test("a key gives back its parts, also where the server's key is an address", () => {
  const parts = SessionStateKey.parse(SessionStateKey.from("http://lab:4096/x", "slug/ses_1"))
  expect(parts).toMatchObject({ scope: "http://lab:4096/x", slug: "slug", sessionID: "ses_1" })
})
