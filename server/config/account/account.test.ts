/*
 * Tests signing in, renewing tokens, error messages and the storage of accounts. The first two
 * tests send real HTTP requests to a local server, whose answers they replace between steps by
 * assigning to `pages`. The server also records what it receives, so that a test can check which
 * tokens were sent and how often. The last test needs no server and works on the repository alone.
 * Accounts are stored in an in-memory database. The steps within a test build on each other, so
 * their order matters.
 */
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { json } from "node:stream/consumers"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { Account } from "#server/config/account/account.ts"
import { AccountRepo } from "#server/config/account/repo.ts"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const services = LayerNode.compile(LayerNode.group([Account.node, AccountRepo.node]), [
  [Database.node, Database.at(":memory:")]
])

/** A fake console server. `pages` contains the status and the body of each response. */
const startConsole = Effect.acquireRelease(
  Effect.promise(async () => {
    // The handler looks up a path anew for each request, so an entry that a test changes takes
    // effect with the next one. A path without an entry gets status 404 and an empty object.
    const pages: Record<string, readonly [status: number, body: unknown]> = {
      "/account/user": [200, { id: "u-1", email: "ann@lab.test" }],
      "/account/orgs": [200, [{ id: "o-1", name: "鸟类组" }]],
      "/account/orgs/o-1/config": [200, { config: { share: "disabled" } }]
    }
    const requests: { readonly path: string; readonly login?: string | undefined; readonly body: unknown }[] = []
    const server = createServer(async (request, response) => {
      const path = request.url ?? ""
      const body = request.method === "POST" ? await json(request) : undefined
      requests.push({ path, login: request.headers.authorization, body })
      const [status, answer] = pages[path] ?? [404, {}]
      response.writeHead(status).end(JSON.stringify(answer))
    }).listen(0, "127.0.0.1")
    // Port 0 lets the system pick a free port, which `address()` can only report once the server
    // is listening.
    await new Promise((ready) => server.once("listening", ready))
    return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, pages, requests, server }
  }),
  ({ server }) => Effect.sync(() => server.close().closeAllConnections())
)

/**
 * `expires_in` is in seconds. The name ends up in both tokens, so a recorded request shows which
 * pair it used.
 */
const tokens = (name: string, expires_in: number) => ({
  access_token: `a-${name}`,
  refresh_token: `r-${name}`,
  token_type: "Bearer",
  expires_in
})
const device = { device_code: "d-1", user_code: "ABCD", expires_in: 600, interval: 5 }

// Runs on the real clock, because it makes real requests and the expiry of a token is compared
// with the current time.
it.live("signs in with a code, and renews a token once for concurrent callers", () =>
  Effect.gen(function* () {
    const account = yield* Account
    const repo = yield* AccountRepo
    const { url, pages, requests } = yield* startConsole
    // The address is relative on purpose: the sign-in must resolve it against the server. The
    // spaces and the final slash in the login below must disappear too.
    pages["/auth/device/code"] = [200, { ...device, verification_uri_complete: "device?code=ABCD" }]
    const login = yield* account.login(` ${url}/ `)
    assert.deepInclude(login, { code: "d-1", user: "ABCD", url: `${url}/device?code=ABCD`, server: url })

    // Pairs of the error code that the console sends and the result that `poll` must give. The
    // last code is unknown and stands for anything unexpected.
    const refusals = [
      ["authorization_pending", "PollPending"],
      ["slow_down", "PollSlow"],
      ["expired_token", "PollExpired"],
      ["access_denied", "PollDenied"],
      ["out_of_coffee", "PollError"]
    ]
    for (const [error, tag] of refusals) {
      pages["/auth/device/token"] = [400, { error, error_description: "…" }]
      assert.strictEqual((yield* account.poll(login))._tag, tag)
    }
    // A refused poll must not store an account.
    assert.deepStrictEqual(yield* repo.list(), [])

    // This token is valid for 60 seconds, less than the 5 minutes before expiry at which tokens
    // are renewed. Polling doesn't renew it, but the next call that needs a stored token must.
    pages["/auth/device/token"] = [200, tokens("1", 60)]
    assert.deepInclude(yield* account.poll(login), { _tag: "PollSuccess", email: "ann@lab.test" })
    const active = { id: "u-1", email: "ann@lab.test", url, active_org_id: "o-1" }
    assert.deepStrictEqual(yield* repo.active(), active)
    // Only `active()` reports the chosen organisation. The list gives null for the same account.
    assert.deepStrictEqual(yield* repo.list(), [{ ...active, active_org_id: null }])

    // The next pair is valid for an hour, so it isn't due for renewal itself.
    pages["/auth/device/token"] = [200, tokens("2", 3600)]
    // Empties the array in place, because the server keeps adding to this same one. Polls and
    // renewals share a path, so earlier polls would otherwise count as renewals below.
    requests.length = 0
    const read = account.remoteConfig(5000)
    const found = yield* Effect.all([read, read, account.orgs()], { concurrency: "unbounded" })
    assert.deepStrictEqual(found[0], { url, orgName: "鸟类组", config: { share: "disabled" } })
    const renewals = requests.filter(({ path }) => path === "/auth/device/token")
    assert.deepStrictEqual(
      renewals.map(({ body }) => body),
      [{ grant_type: "refresh_token", refresh_token: "r-1", client_id: "kestrune" }]
    )
    // Three concurrent calls lead to several requests, but the set must hold a single login:
    // nobody may still send the old token.
    const logins = requests.filter(({ path }) => path.startsWith("/account")).map(({ login }) => login)
    assert.deepStrictEqual([...new Set(logins)], ["Bearer a-2"])
  }).pipe(Effect.scoped, Effect.provide(services))
)

it.live("reports errors of a console, and opens only web addresses", () =>
  Effect.gen(function* () {
    const account = yield* Account
    const { url, pages } = yield* startConsole
    // Swaps failure and success, so that the error message becomes the value. A login that
    // succeeds unexpectedly makes the test fail.
    const failureOf = (server: string) => Effect.map(Effect.flip(account.login(server)), ({ message }) => message)
    // No page is defined for the device code yet, hence the 404.
    assert.strictEqual(yield* failureOf(url), "The console answered with status 404")
    // Status 200, but the other required fields are missing.
    pages["/auth/device/code"] = [200, { device_code: "d-1" }]
    assert.strictEqual(yield* failureOf(url), "Failed to decode response")
    // This parses as a complete URL, so the server's address isn't applied to it, and its protocol
    // must be refused.
    pages["/auth/device/code"] = [200, { ...device, verification_uri_complete: "javascript:alert(1)" }]
    assert.strictEqual(yield* failureOf(url), "Invalid device verification URL")
    // Nothing is expected to listen on this port. Only the first and last lines are compared,
    // since the description between them depends on the system.
    const [first, ...rest] = (yield* failureOf("http://127.0.0.1:9")).split("\n")
    assert.strictEqual(first, "Could not reach POST http://127.0.0.1:9/auth/device/code.")
    assert.strictEqual(rest.at(-1), "Check your network, proxy, or VPN configuration and try again.")
  }).pipe(Effect.scoped, Effect.provide(services))
)

it.effect("has one active account, and none after it is removed", () =>
  Effect.gen(function* () {
    const repo = yield* AccountRepo
    const add = (id: string, email: string, orgID?: string) =>
      repo.persistAccount({
        id,
        email,
        url: "http://lab.test/",
        accessToken: "a",
        refreshToken: "r",
        ...(orgID && { orgID })
      })
    // The first account is added again after the second one. That makes it active again, replaces
    // its email, and clears its organisation, because none is given this time.
    yield* add("u-1", "old@lab.test", "o-1")
    yield* add("u-2", "bo@lab.test")
    yield* add("u-1", "new@lab.test")
    const active = { id: "u-1", email: "new@lab.test", url: "http://lab.test", active_org_id: null }
    assert.deepStrictEqual(yield* repo.active(), active)
    // Removing an account that isn't active leaves the active one as it is.
    yield* repo.remove("u-2")
    assert.deepStrictEqual(yield* repo.active(), active)
    yield* repo.remove("u-1")
    assert.isUndefined(yield* repo.active())
    assert.deepStrictEqual(yield* repo.list(), [])
  }).pipe(Effect.provide(services))
)
