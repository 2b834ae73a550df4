/*
 * Tests the health check at three levels: a single check with a scripted `fetch`, the cache that
 * callers share, and the polling of a changing server list. The scripted answers stand for both
 * generations of servers, for refused passwords and for network failures. The module remembers
 * state between calls, so the tests depend on which URLs, passwords and `fetch` functions they
 * reuse.
 */
import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { checkServerHealth, useCheckServerHealth, useServerHealth } from "#renderer/sync/server/health.ts"
import { detectServerProtocol } from "#renderer/sync/server/protocol.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

const server = { url: "http://server.test" }

/**
 * A function, because the body of a `Response` can be read only once and retries need a fresh one.
 */
type Answer = () => Response
const json =
  (body: unknown, status = 200): Answer =>
  () =>
    Response.json(body, { status })
/**
 * Has status 200 but no JSON record, so the check must go on to the older route.
 */
const page: Answer = () => new Response("<html>", { headers: { "content-type": "text/html" } })
/**
 * A `TypeError` counts as a transport error, which is retried, unlike an error response.
 */
const refused: Answer = () => {
  throw new TypeError("Failed to fetch")
}
const good = json({ healthy: true, version: "1" })
const locked = json({}, 401)
/**
 * Recognized by the name in its body, since its status is not 401.
 */
const outdated = json({ name: "OutdatedPassword" }, 403)

// The columns are the answers of `/api/health` and `/global/health`, the expected status, the
// number of requests and the protocol. An unreachable server gets 6 requests: 3 attempts with 2
// routes each. A process id that is a string doesn't affect the health, but the protocol is then
// v1.
test.each([
  ["first generation", page, good, { healthy: true, version: "1" }, 2, "v1"],
  ["second generation", json({ healthy: true, pid: 7 }), page, { healthy: true }, 1, "v2"],
  ["unhealthy", json({ healthy: false, pid: 7, version: "2" }), refused, { healthy: false, version: "2" }, 1, "v2"],
  ["without a process id", json({ healthy: true, pid: "7" }), json(1), { healthy: true }, 1, "v1"],
  ["another password", locked, locked, { healthy: false, isRefused: true }, 1, "v2"],
  ["a password that has changed", outdated, outdated, { healthy: false, isRefused: true }, 1, "v2"],
  ["not reachable", refused, refused, { healthy: false }, 6, "v2"]
])(
  "the health and the protocol are detected for a server: %s",
  async (_, second, first, status, requests, protocol) => {
    // A new host for each case, because servers with only the older route are remembered by URL.
    const server = { url: `http://${crypto.randomUUID()}.test/behind/proxy` }
    const answers = { [`${server.url}/api/health`]: second, [`${server.url}/global/health`]: first }
    const fetch = vi.fn(async ({ url }: Request) => answers[url]!())
    expect(await checkServerHealth(server, fetch)).toEqual(status)
    // Counted before the protocol is detected, which is given the same `fetch`.
    expect(fetch).toHaveBeenCalledTimes(requests)
    expect(await detectServerProtocol(server, fetch)).toBe(protocol)
  }
)

test("a server that never responds is not asked again after the time limit", async () => {
  // Settles only through the signal. One that is already aborted fires no further event, so it is
  // checked first.
  const hang = ({ signal }: Request) =>
    new Promise<Response>((_, reject) => (signal.aborted ? reject(signal.reason) : (signal.onabort = reject)))
  const fetch = vi.fn(hang)
  expect(await checkServerHealth(server, fetch, 50)).toEqual({ healthy: false })
  // After the time limit, neither the older route nor a retry may follow.
  expect(fetch).toHaveBeenCalledOnce()
})

test("concurrent callers share a check, but not with another password or after the cache has expired", async () => {
  const platform = createTestPlatform({ fetch: async () => good() })
  const { value: check } = await mountValue(useCheckServerHealth, { platform })
  const first = check(server)
  // The copy has the same access key, so it gets the very same promise while the check runs.
  expect(check({ ...server })).toBe(first)
  expect(check({ ...server, password: "密" })).not.toBe(first)
  // The result expires 750 ms after the check has ended, and the next call then creates a new
  // promise.
  await expect.poll(() => check(server) === first).toBe(false)
})

test("the listed servers are polled, and late responses of removed servers are ignored", async () => {
  const late = Promise.withResolvers<Response>()
  const fetch = async (request: unknown) => ((request as Request).url.includes("slow") ? late.promise : good())
  const http = (url: string): ServerConnection => ({ type: "http", http: { url } })
  const [list, setList] = createSignal([http("http://slow.test"), http("http://a.test")])
  // Both hooks are mounted on one platform, because a cached check is only shared between callers
  // with the same `fetch`.
  const { value } = await mountValue(
    () => ({ health: useServerHealth(list, () => true), check: useCheckServerHealth() }),
    {
      platform: createTestPlatform({ fetch })
    }
  )
  // The slow server has no entry, not even an unhealthy one, until its first check ends.
  await expect.poll(() => Object.keys(value.health)).toEqual(["http://a.test"])
  setList([http("http://b.test")])
  late.resolve(good())
  // Joins the check that is still running, so the late response has been processed before the keys
  // are compared.
  await value.check({ url: "http://slow.test" })
  await expect.poll(() => Object.keys(value.health)).toEqual(["http://b.test"])
})
