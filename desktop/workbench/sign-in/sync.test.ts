/*
 * These tests run the sync, the account adoption, the sign-in service and the cookie code
 * together, and replace only what lies outside them: the cookie store, the network, the client and
 * the account storage. `setUp` builds one such desktop, and a test makes it misbehave by replacing
 * its hooks. The clock is fake, so a promise that waits for a timer settles only while the test
 * advances the time, which `finish` does. `outcome` then shows which tokens were spent, what was
 * saved and which account switches were tried.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { DesktopAccount } from "#common/bridge/account.ts"
import { createAccountAdoption } from "#desktop/workbench/sign-in/adoption.ts"
import { type CookieStore, createSharedCookies } from "#desktop/workbench/sign-in/cookies.ts"
import { createSignInService } from "#desktop/workbench/sign-in/service.ts"
import { createSignInSync } from "#desktop/workbench/sign-in/sync.ts"

beforeEach(() => void vi.useFakeTimers({ now: 1_800_000_000_000 }))
afterEach(() => void vi.useRealTimers())

/**
 * A session is refreshed when 600 seconds or fewer are left, so the default of 3600 is fresh and 0
 * forces a refresh. The access token has no dots and thus no claims, so the user and the expiry
 * come from the fields here.
 */
const sessionOf = (id: string, refresh_token: string, secondsLeft = 3600) => ({
  access_token: `access-${refresh_token}`,
  refresh_token,
  expires_at: Math.floor(Date.now() / 1000) + secondsLeft,
  user: { id }
})
/**
 * Returns a function, so that each request gets a new `Response`; a body can be read only once.
 */
const refusal = (status: number, body: object) => () => Response.json(body, { status })
const alreadyUsed = refusal(400, { error_code: "refresh_token_already_used" })

/** Advances the fake timers until the work has settled. */
async function finish<Value>(work: Promise<Value>) {
  // Settling both first keeps a rejection of the work from counting as unhandled while the timers
  // run. The `return` below then passes it on to the test.
  await Promise.allSettled([work, vi.runAllTimersAsync()])
  return work
}

/** A desktop with the open storage of user `open`, and a fake service whose refresh tokens are "r1", "r2" … */
function setUp(open: string | null, inCookies?: ReturnType<typeof sessionOf>) {
  const jar = new Map<string, string>()
  // For `open`, null is the storage of a signed-out desktop, while undefined means that none is
  // open, as during a switch or after a failed one.
  const state = {
    open: open as string | null | undefined,
    saved: undefined as string | undefined,
    switches: [] as (string | null)[],
    spent: [] as string[],
    told: [] as (DesktopAccount | null)[]
  }
  // The fakes look these hooks up at each call, so a test can replace them after the setup.
  const happenings = {
    onRead: () => {},
    onWrite: (_name: string) => {},
    onSave: () => {},
    onRefresh: (): Response | void | Promise<void> => {},
    onServerStart: (): unknown => undefined
  }
  const store: CookieStore = {
    get: async () => (happenings.onRead(), [...jar].map(([name, value]) => ({ name, value }))),
    // The hook runs before the change, so if it throws, the jar keeps its old value.
    set: async ({ name = "", value = "" }) => (happenings.onWrite(name), void jar.set(name, value)),
    remove: async (_, name) => void jar.delete(name),
    flushStore: async () => {}
  }
  const cookies = createSharedCookies(store, { cookieName: "N", cookieURL: "https://a.test/", cookieDomain: "a.test" })
  const service = createSignInService({
    authURL: "https://auth.test/auth/v1/",
    publicKey: "key",
    async send(url, { body } = {}) {
      // The user ID is the last character of the address. The spaces around the name check that
      // `profileName` trims it.
      if (url.startsWith("https://auth.test/rest/v1/profiles")) return Response.json([{ name: ` ${url.at(-1)}老师 ` }])
      expect(url).toBe("https://auth.test/auth/v1/token?grant_type=refresh_token")
      const { refresh_token: token } = JSON.parse(body as string)
      // Recorded before the hook runs, so a refresh that fails counts as spent too.
      state.spent.push(token)
      // A hook that returns nothing lets the refresh succeed: "r1" is answered with a session of
      // user A that has "r2".
      return (await happenings.onRefresh()) ?? Response.json(sessionOf("A", `r${Number(token.slice(1)) + 1}`))
    }
  })
  const adoption = createAccountAdoption({
    ...service,
    broadcast: (account) => void state.told.push(account),
    client: {
      backend: "https://b.test",
      adopt: async ({ refresh }) => (happenings.onSave(), (state.saved = refresh)),
      logout: async () => (state.saved = undefined)
    },
    accounts: {
      isOpen: (identity) => state.open === (identity?.userID ?? null),
      // The switch is recorded before anything can fail. If the server start throws, `open` stays
      // undefined and matches no identity, not even the previous one.
      async changeAccount(identity, apply) {
        state.switches.push(identity?.userID ?? null)
        await apply()
        state.open = undefined
        await happenings.onServerStart()
        state.open = identity?.userID ?? null
      }
    }
  })
  const sync = createSignInSync({ cookies, adoption, refresh: service.refresh })
  /** Writes a session like a web product without support for revisions. */
  const put = (session: object) => void jar.set("N", JSON.stringify(session))
  if (inCookies) put(inCookies)
  // Reads through the real cookie code and so through `onRead`. A test that made reading fail must
  // repair it before calling this.
  const outcome = async () => ({ ...state, cookies: (await cookies.read())?.refresh_token })
  // `Object.assign` returns `happenings` itself, not a copy. That is why setting `desk.onRead`
  // changes what the store calls.
  return Object.assign(happenings, { sync, adoption, jar, put, outcome, ensure: () => finish(sync.ensure()) })
}

const fail = (message: string) => () => {
  throw new Error(message)
}

test.each([
  ["A", "A", []],
  [null, null, []],
  [null, "A", ["A"]],
  ["A", "B", ["B"]],
  ["A", null, [null]]
])("with the storage of %s and the cookies of %s, the switches are %j", async (open, user, switches) => {
  // 601 seconds is one more than the refresh margin, so no token may be spent.
  const desk = setUp(open, user ? sessionOf(user, "r1", 601) : undefined)
  const answers = await finish(Promise.all([desk.sync.ensure(), desk.sync.ensure()]))
  await desk.ensure()
  expect(answers.map((account) => account?.userID ?? null)).toEqual([user, user])
  expect(await desk.outcome()).toMatchObject({ switches, spent: [], saved: user ? "r1" : undefined })
})

test("pages are notified once of an account, its name and its sign-out, and never get the name of another user", async () => {
  const desk = setUp("A", sessionOf("A", "r1"))
  // The five steps are: sign in as A, no change, switch to B, sign out, no change. The steps
  // without a change must add no message.
  for (const change of [() => {}, () => {}, () => desk.put(sessionOf("B", "r5")), () => desk.jar.clear(), () => {}]) {
    change()
    await desk.ensure()
  }
  const { told } = await desk.outcome()
  // Each account is told twice, first with an empty name and then with the loaded one: "AA老师" is
  // the ID "A" followed by the name "A老师".
  expect(told.map((account) => account && account.userID + account.name)).toEqual(["A", "AA老师", "B", "BB老师", null])
})

test("ten minutes before its end the session is refreshed once, and cookies of old revisions are removed", async () => {
  const desk = setUp("A", sessionOf("A", "r1", 600))
  desk.jar.set("N.old.0", "x").set("other", "x")
  // The recheck waits for the first run and then starts another, which finds "r2" with an hour
  // left and spends nothing.
  await finish(Promise.all([desk.sync.ensure(), desk.sync.recheckAccount()]))
  expect(await desk.outcome()).toMatchObject({ spent: ["r1"], saved: "r2", cookies: "r2", switches: [] })
  expect([...desk.jar.keys()].sort()).toEqual([
    "N",
    "N.meta",
    expect.stringMatching(/^N\.[\da-z]+-desktop-[\da-z]{6}\.0$/),
    "other"
  ])
})

test("a token that a service refuses before its time is refreshed once for all requests, and again only after a minute", async () => {
  const desk = setUp("A", sessionOf("A", "r1"))
  // Only a refusal of the current access token counts. The later call with "r1" finds the session
  // of "r2" and does nothing, and the one with "r2" comes within a minute of the refresh.
  const refuse = (...tokens: string[]) => Promise.all(tokens.map((token) => desk.sync.renewRefused(`access-${token}`)))
  await finish(refuse("r1", "r1"))
  await finish(refuse("r1"))
  await finish(refuse("r2"))
  expect(await desk.outcome()).toMatchObject({ spent: ["r1"], saved: "r2", cookies: "r2" })
  vi.advanceTimersByTime(60_001)
  await finish(refuse("r2"))
  expect(await desk.outcome()).toMatchObject({ spent: ["r1", "r2"], saved: "r3" })
})

type Desk = ReturnType<typeof setUp>

// The columns are what happens while the refresh request is running, the resulting user ID or
// error, and the refresh token left in the cookies.
test.each<[string, (desk: Desk) => Response | void, string | null | Error, string | undefined]>([
  ["the token was used before", alreadyUsed, null, undefined],
  ["the grant is invalid", refusal(400, { error: "invalid_grant" }), null, undefined],
  ["the service fails", refusal(500, {}), new Error("Auth refresh unavailable"), "r1"],
  ["the answer lacks a token", refusal(200, { access_token: "a" }), new Error("Invalid refresh"), "r1"],
  ["the network is gone", fail("offline"), new Error("offline"), "r1"],
  ["a web product refreshes first", (desk) => (desk.put(sessionOf("A", "r9")), alreadyUsed()), "A", "r9"],
  ["another user signs in", (desk) => desk.put(sessionOf("B", "r9")), "B", "r9"],
  ["the user signs out in a web product", (desk) => desk.jar.clear(), null, undefined]
])("a refresh during which %s", async (_, happen, expected, cookies) => {
  const desk = setUp("A", sessionOf("A", "r1", 0))
  desk.onRefresh = () => happen(desk)
  // Turns a rejection into a value, so that one assertion covers accounts and errors.
  const answer = await desk.ensure().then(
    (account) => account?.userID ?? null,
    (error: unknown) => error
  )
  expect(answer).toEqual(expected)
  expect(await desk.outcome()).toMatchObject({ cookies, open: expected instanceof Error ? "A" : expected })
  expect(desk.jar.has("N.refresh-lock")).toBe(false)
})

test.each<[string, (desk: Desk) => void]>([
  ["no cookie can be written", (desk) => (desk.onWrite = fail("disk"))],
  ["the last cookie can't be written", (desk) => (desk.onWrite = (name) => void (name === "N" && fail("disk")()))],
  ["the cookies can't be read", (desk) => (desk.onRead = fail("disk"))],
  ["the session can't be saved", (desk) => (desk.onSave = fail("locked"))]
])("a refresh token is not used again if, after the refresh, %s", async (_, harm) => {
  const desk = setUp("A", sessionOf("A", "r1", 0))
  // The harm starts only once the token has been sent, so the lease was still claimed normally.
  // The hook returns nothing, so the service answers with "r2".
  desk.onRefresh = () => void harm(desk)
  await Promise.allSettled([desk.ensure()])
  // The second call runs while the fault lasts. If the cookies still hold "r1", the sync must use
  // the refreshed session from its memory instead of sending "r1" again.
  await Promise.allSettled([desk.ensure()])
  desk.onWrite = desk.onRead = desk.onSave = () => {}
  expect(await desk.ensure()).toMatchObject({ userID: "A" })
  expect(await desk.outcome()).toMatchObject({ spent: ["r1"], saved: "r2", cookies: "r2", switches: [] })
})

test("the user stays signed in if the cookies can't be read", async () => {
  const desk = setUp("A", sessionOf("A", "r1"))
  await desk.ensure()
  desk.onRead = fail("disk")
  await expect(desk.ensure()).rejects.toThrow("disk")
  expect(desk.adoption.current()).toMatchObject({ userID: "A" })
})

test("the desktop waits for the lease of a web product, with a time limit, and uses its refreshed session", async () => {
  const desk = setUp("A", sessionOf("A", "r1", 0))
  const lease = (forMs: number) =>
    desk.jar.set("N.refresh-lock", JSON.stringify({ owner: "web", expiresAt: Date.now() + forMs }))
  // One second longer than the 30 seconds that the desktop waits for a lock.
  lease(31_000)
  await expect(desk.ensure()).rejects.toThrow("Refresh lock timeout")

  // The web product claims the lease at the same time as the desktop, and writes last.
  desk.jar.delete("N.refresh-lock")
  // After 10 ms the desktop is still in its confirmation pause of at least 80 ms, so it reads back
  // the owner "web" and gives up its claim. When that lease ends, "r9" is already in the cookies.
  setTimeout(() => lease(10_000), 10)
  setTimeout(() => desk.put(sessionOf("A", "r9")), 5000)
  await desk.ensure()
  expect(await desk.outcome()).toMatchObject({ spent: [], saved: "r9" })
})

test("the lease is renewed during a slow refresh", async () => {
  const desk = setUp("A", sessionOf("A", "r1", 0))
  desk.onRefresh = async () => {
    // Longer than the 15 seconds of a lease, so without renewals it would have expired by the
    // check below.
    await new Promise((resolve) => setTimeout(resolve, 19_000))
    expect(JSON.parse(decodeURIComponent(desk.jar.get("N.refresh-lock")!)).expiresAt).toBeGreaterThan(Date.now())
  }
  expect(await desk.ensure()).toMatchObject({ userID: "A" })
})

test("a sign-out cancels a running refresh, and a call before the cookies are cleared doesn't sign in again", async () => {
  const desk = setUp("A", sessionOf("A", "r1", 0))
  const serverStarted = Promise.withResolvers<void>()
  desk.onRefresh = () => new Promise((resolve) => setTimeout(resolve, 1000))
  desk.onServerStart = () => (serverStarted.resolve(), new Promise((resolve) => setTimeout(resolve, 1000)))
  const overtaken = desk.sync.ensure()
  await vi.advanceTimersByTimeAsync(500)
  const signedOut = desk.sync.signOut(async () => desk.jar.clear())
  // Called while the server starts, before `clear` has run. It must wait for the sign-out, or it
  // would find the session still in the cookies.
  const late = serverStarted.promise.then(desk.sync.ensure)
  expect(await finish(Promise.all([overtaken, late, signedOut]))).toEqual([null, null, undefined])
  expect(await desk.outcome()).toMatchObject({ switches: [null], saved: undefined, cookies: undefined })
})

test("if the server doesn't start after a sign-out, the user's storage is opened again", async () => {
  const desk = setUp("A", sessionOf("A", "r1"))
  await desk.ensure()
  desk.onServerStart = fail("no server")
  // The failure comes before `clear`, so the cookies keep "r1" and the next sync signs the user in
  // again.
  await expect(desk.sync.signOut(async () => desk.jar.clear())).rejects.toThrow("no server")
  expect(desk.adoption.current()).toBeNull()
  desk.onServerStart = () => {}
  await desk.ensure()
  expect(await desk.outcome()).toMatchObject({ switches: [null, "A"], open: "A", saved: "r1" })
})

test("a failed account switch is retried after a minute, not for each request of a page", async () => {
  const desk = setUp(null, sessionOf("A", "r1"))
  desk.onServerStart = fail("no server")
  // Both calls reject, but only the first tries a switch, hence two entries in `switches` at the
  // end and not three.
  for (const _ of [1, 2]) await expect(desk.ensure()).rejects.toThrow("no server")
  desk.onServerStart = () => {}
  vi.advanceTimersByTime(60_000)
  await desk.ensure()
  expect(await desk.outcome()).toMatchObject({ switches: ["A", "A"], open: "A" })
})

test("a call from within an account switch fails at once instead of blocking, but a timer that it started can call", async () => {
  const desk = setUp(null, sessionOf("A", "r1"))
  const later = Promise.withResolvers<unknown>()
  desk.onServerStart = async () => {
    vi.useRealTimers()
    // The timer inherits the async context of the run, but the run's mark is over by the time it
    // calls.
    setTimeout(() => later.resolve(desk.sync.ensure()))
    await expect(desk.sync.ensure()).rejects.toThrow("would wait for itself")
  }
  await desk.sync.ensure()
  expect(await later.promise).toMatchObject({ userID: "A" })
})

test("cookie events of its own refresh don't make the desktop refresh a short-lived session again", async () => {
  const desk = setUp("A", sessionOf("A", "r1", 0))
  // With 60 seconds left the new session is within the margin again, so any full sync would spend
  // "r2". The cookie event must see that this session was already adopted.
  desk.onRefresh = () => Response.json(sessionOf("A", "r2", 60))
  await desk.ensure()
  await finish(desk.sync.handleCookieChange())
  desk.put(sessionOf("B", "r9"))
  await finish(desk.sync.handleCookieChange())
  expect(await desk.outcome()).toMatchObject({ spent: ["r1"], open: "B" })
})
