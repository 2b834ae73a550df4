/*
 * Writes sessions as cookies and reads them back, without a browser. The tests cover the size
 * limits of the pieces, the choice between the versioned and the legacy copy, and the account
 * details taken from a session or its token.
 */
import { expect, test } from "vitest"
import { type Cookie, readSharedSession, sharedSessionCookies } from "#desktop/workbench/sign-in/cookie-format.ts"
import { sessionAccount, type SharedSession } from "#desktop/workbench/sign-in/session.ts"

const session = (refresh_token: string, more: object = {}) => ({ access_token: "a", refresh_token, ...more })
const named = (name: string) => session("r", { user: { id: "u", user_metadata: { name } } })
const cookiesOf = (value: SharedSession) => sharedSessionCookies(value, "N", "rev", 1)
/**
 * Matches N and N.0 to N.9, but neither N.meta nor N.rev.0. One digit is enough, because a session
 * has at most 8 pieces.
 */
const isLegacy = ({ name }: Cookie) => /^N(\.\d)?$/.test(name)

// An emoji has 2 code units but 12 encoded characters, so the encoded limit of 3900 ends a piece
// after at most 325 emojis, long before 3000 code units. The leading letters shift where the pairs
// fall.
test.each([
  ["emojis", "😀".repeat(1000)],
  ["emojis after a letter", `a${"😀".repeat(1000)}`],
  ["an emoji at the limit of a cookie", `${"a".repeat(2857)}${"😀".repeat(50)}`],
  ["Chinese", "论".repeat(2000)]
])("a user name of %s fits into the cookies' size limit, and is read from both copies", (_, name) => {
  const cookies = cookiesOf(named(name))
  for (const { value } of cookies) {
    expect(value.length).toBeLessThanOrEqual(3900)
    expect(decodeURIComponent(value).length).toBeLessThanOrEqual(3000)
  }
  // Each copy must be readable alone, since a product may know only one of them.
  for (const copy of [cookies.filter(isLegacy), cookies.filter((cookie) => !isLegacy(cookie))])
    expect(readSharedSession(copy, "N")).toMatchObject(named(name))
})

test("only properties that the products need are written, and a session that is still too large is refused", () => {
  const user = { id: "u", identities: [{}], factors: [], user_metadata: { avatar: "x", name: "林" } }
  const cookies = cookiesOf(session("r", { user, provider_token: "secret" }))
  expect(cookies.map(({ name }) => name)).toEqual(["N.rev.0", "N.meta", "N"])
  expect(readSharedSession(cookies, "N")).toEqual({
    ...session("r"),
    token_type: "bearer",
    user: { id: "u", identities: [], user_metadata: { email_verified: false, name: "林" } }
  })
  // Each character takes 9 encoded characters, so a piece holds at most 433 of them, and 4000 need
  // more than the 8 allowed pieces.
  expect(() => cookiesOf(named("论".repeat(4000)))).toThrow("Session too large")
})

// The versioned copy expires at 100. In the rows with 1, the legacy copy would lose by expiry, so
// it can win only because the versioned copy was rejected.
test.each([
  ["both expire together", 100, {}, "versioned"],
  ["the legacy copy expires later", 101, {}, "legacy"],
  ["the number of pieces is 0", 1, { chunks: 0 }, "legacy"],
  ["a piece is missing", 1, { chunks: 2 }, "legacy"],
  ["the revision is not a string", 1, { revision: 7 }, "legacy"],
  ["the pieces have another hash", 1, { hash: "0" }, "legacy"]
])("if %s, the session is read from the right copy", (_, expires_at, change, winner) => {
  // This short session fits into one piece, so its meta cookie comes second. Below, both replaced
  // values are left unencoded, and the bare % in the note makes decoding fail, which must return
  // the raw text.
  const [piece, meta] = cookiesOf(session("versioned", { expires_at: 100 }))
  const cookies = [
    piece!,
    { name: "N.meta", value: JSON.stringify({ ...JSON.parse(decodeURIComponent(meta!.value)), ...change }) },
    { name: "N", value: JSON.stringify(session("legacy", { expires_at, note: "100%" })) }
  ]
  expect(readSharedSession(cookies, "N")?.refresh_token).toBe(winner)
})

test("properties that a session lacks are read from the claims of its token", () => {
  const access_token = `h.${Buffer.from('{"sub":"7","phone":"139","exp":5}').toString("base64url")}.s`
  expect(sessionAccount(session("r", { access_token }))).toEqual({ userID: "7", account: "139", expiresAt: 5 })
  // The token "a" has no claims, so the account falls back to the user ID and the expiry to 0.
  expect(sessionAccount(session("r", { user: { id: "8" } }))).toEqual({ userID: "8", account: "8", expiresAt: 0 })
  expect(() => sessionAccount(session("r", { access_token, user: { id: "" } }))).toThrow("Invalid session")
})
